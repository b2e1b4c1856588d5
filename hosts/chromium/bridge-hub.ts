import type { Bridge, Sender } from "../../app/platform/bridge.ts";
import type { Plain } from "../../app/platform/events.ts";
import { Signal } from "../common/signal.ts";

type Handler = (sender: Sender, ...arguments_: Plain[]) => unknown;

/** The main process's end of the bridge, for all pages. */
export class BridgeHub implements Bridge {
  readonly #handlers = new Map<string, Handler>();
  readonly #channels = new Map<string, Signal<{ sender: Sender; value: Plain }>>();

  handle(operation: string, handler: Handler): void {
    if (this.#handlers.has(operation)) throw new Error(`${operation} already has its handler.`);
    this.#handlers.set(operation, handler);
  }

  hear(channel: string, listener: (sender: Sender, value: Plain) => void): () => void {
    const signal = this.#channels.get(channel) ?? new Signal();
    this.#channels.set(channel, signal);
    return signal.listen(({ sender, value }) => listener(sender, value));
  }

  /** What arrives has been plain text on the way, so it is plain data. */
  async call(operation: string, sender: Sender, arguments_: readonly unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(operation);
    if (!handler) throw new Error(`Nobody answers ${operation}.`);
    return handler(sender, ...(arguments_ as readonly Plain[]));
  }

  tell(channel: string, sender: Sender, value: unknown): void {
    this.#channels.get(channel)?.raise({ sender, value: value as Plain });
  }
}
