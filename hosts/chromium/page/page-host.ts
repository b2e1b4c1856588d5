import type { PageHost, PagePort } from "../../../app/platform/bridge.ts";
import type { Plain } from "../../../app/platform/events.ts";
import { toWire } from "../wire.ts";
import { answerExposedObject } from "./exposure.ts";
import type { HostLine } from "./host-line.ts";
import { CarriedPorts } from "./ports.ts";

interface Waiting {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/** The page's end of the bridge, for the page scripts of the application. */
export class ChromiumPageHost implements PageHost {
  readonly isTopFrame = window === window.top;
  readonly #line: HostLine;
  readonly #secret: string;
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Set<(data: unknown) => void>>();
  readonly #files = new Map<number, object>();
  readonly #ports: CarriedPorts;
  #lastId = 0;

  constructor(line: HostLine, secret: string) {
    this.#line = line;
    this.#ports = new CarriedPorts(line);
    this.#secret = secret;
    // The main process fetches a file object by this name to learn its path.
    Reflect.set(globalThis, "hostFile", (id: number) => this.#files.get(id));
    line.listen((message) => {
      if (message.kind === "event") {
        for (const listener of [...(this.#listeners.get(message.name) ?? [])]) listener(message.data);
      } else if (message.kind === "answer") {
        this.#take(message.id)?.resolve(message.value);
      } else if (message.kind === "failure") {
        this.#take(message.id)?.reject(new Error(message.message));
      }
    });
  }

  request(operation: string, arguments_: readonly unknown[]): Promise<unknown> {
    return this.#ask((id) => this.#line.tell({ kind: "request", id, operation, arguments: [...arguments_] }));
  }

  tell(channel: string, value: unknown): void {
    this.#line.tell({ kind: "tell", channel, value });
  }

  on(event: string, listener: (data: unknown) => void): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners);
    // Each call counts, also when the page passes the same function twice.
    const own = (data: unknown) => listener(data);
    listeners.add(own);
    return () => listeners.delete(own);
  }

  expose(name: string, functions: Readonly<Record<string, unknown>>): void {
    answerExposedObject(this.#secret, name, functions);
  }

  async pathOf(file: object): Promise<string> {
    if (!(file instanceof File)) return "";
    let fileId = 0;
    try {
      return String(
        await this.#ask((id) => {
          fileId = id;
          this.#files.set(id, file);
          this.#line.tell({ kind: "path", id });
        }),
      );
    } finally {
      this.#files.delete(fileId);
    }
  }

  ask(value: Plain): string | null {
    return window.prompt(this.#secret + toWire(value));
  }

  onPort(channel: string, listener: (data: unknown, ports: readonly PagePort[]) => void): () => void {
    return this.#ports.listen(channel, listener);
  }

  #ask(send: (id: number) => void): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      this.#waiting.set(id, { resolve, reject });
      try {
        send(id);
      } catch (error) {
        this.#waiting.delete(id);
        throw error;
      }
    });
  }

  #take(id: number): Waiting | undefined {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    return waiting;
  }
}
