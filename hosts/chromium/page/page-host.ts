/*
 * Turns calls of the application's page scripts into messages on the host's line, and matches what
 * comes back. A request or path gets a number, waits in a map under it, and is settled by the
 * answer or failure with that number; events go by name to their listeners instead. Large bytes
 * and files stay in a second map, where hostObject finds them by number, and leave it once their
 * call is settled.
 */
import type { PageHost, PagePort } from "../../../app/platform/bridge.ts";
import type { Plain } from "../../../app/platform/events.ts";
import { toWire } from "../wire.ts";
import { answerExposedObject } from "./exposure.ts";
import type { HostLine } from "./host-line.ts";
import { CarriedPorts } from "./ports.ts";

/** From this size on, bytes as text take much longer than in the browser's own way. */
const LARGE = 256 * 1024;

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
  /** What the main process may look at or fetch. */
  readonly #objects = new Map<number, object>();
  readonly #ports: CarriedPorts;
  /**
   * Requests, paths and bytes set aside all count on this, so no two of them share a number. If a
   * first request sets one array aside, the request has 1 and the bytes have 2.
   */
  #lastId = 0;

  constructor(line: HostLine, secret: string) {
    this.#line = line;
    this.#ports = new CarriedPorts(line);
    this.#secret = secret;
    Reflect.set(globalThis, "hostObject", (id: number) => this.#objects.get(id));
    line.listen((message) => {
      if (message.kind === "event") {
        // Goes through a copy, so a listener that is added or removed while the event runs changes
        // only the next one.
        for (const listener of [...(this.#listeners.get(message.name) ?? [])]) listener(message.data);
      } else if (message.kind === "answer") {
        this.#take(message.id)?.resolve(message.value);
      } else if (message.kind === "failure") {
        this.#take(message.id)?.reject(new Error(message.message));
      }
    });
  }

  async request(operation: string, arguments_: readonly unknown[]): Promise<unknown> {
    const aside: number[] = [];
    const setAside = (bytes: Uint8Array<ArrayBuffer>) => {
      if (bytes.length < LARGE) return null;
      const id = ++this.#lastId;
      this.#objects.set(id, new Blob([bytes]));
      aside.push(id);
      return id;
    };
    try {
      return await this.#ask((id) =>
        this.#line.tell({ kind: "request", id, operation, arguments: [...arguments_] }, setAside),
      );
    } finally {
      // Not before the answer: until then the main process may still fetch the bytes by number. A
      // failure releases them as well.
      for (const id of aside) this.#objects.delete(id);
    }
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
          this.#objects.set(id, file);
          this.#line.tell({ kind: "path", id });
        }),
      );
    } finally {
      this.#objects.delete(fileId);
    }
  }

  ask(value: Plain): string | null {
    return window.prompt(this.#secret, toWire(value));
  }

  onPort(channel: string, listener: (data: unknown, ports: readonly PagePort[]) => void): () => void {
    return this.#ports.listen(channel, listener);
  }

  /**
   * Files the promise under its number before sending, so that even an immediate answer finds it.
   * When send throws, the entry is removed and the error rejects the promise.
   */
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

  /**
   * Removes as it looks up, so a second answer to the same number finds nothing and is dropped.
   */
  #take(id: number): Waiting | undefined {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    return waiting;
  }
}
