import { type FromPage, fromWire, type ToPage, toWire } from "../wire.ts";

/** Given by the browser to the host's own world of a page; the page's scripts never see it. */
declare function hostCall(text: string): void;

/** The line between the host's script in a page and the main process. */
export class HostLine<Out = FromPage, In = ToPage> {
  readonly #listeners: ((message: In) => void)[] = [];

  constructor() {
    // The main process calls this function by its name.
    Reflect.set(globalThis, "hostReceive", (text: string) => {
      const message = fromWire(text) as In;
      for (const listener of this.#listeners) listener(message);
    });
  }

  tell(message: Out, setAside?: Parameters<typeof toWire>[1]): void {
    hostCall(toWire(message, setAside));
  }

  listen(listener: (message: In) => void): void {
    this.#listeners.push(listener);
  }
}
