import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { Signal } from "../../app/core/signal.ts";

type Events = ProtocolMapping.Events;
type Commands = ProtocolMapping.Commands;
export type Command = keyof Commands;
export type ParametersOf<M extends Command> = Commands[M]["paramsType"];

interface Message {
  readonly id?: number;
  readonly sessionId?: string;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

interface Waiting {
  readonly session: Session;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/**
 * A busy machine may take seconds to start the process for a page's next document. These commands are sent again until it is
 * there. A late stop, reload or answer would meet the wrong document.
 */
const WANTED_LATER = new Set(["Page.captureScreenshot", "Page.close", "Page.startScreencast"]);

export interface ProtocolEvent {
  readonly method: string;
  readonly params: unknown;
}

/** What commands fail with when the browser, or the page they were meant for, has gone. */
export class SessionClosed extends Error {
  constructor() {
    super("The browser's page is gone.");
    this.name = "SessionClosed";
  }
}

/** Whether a command came to nothing only because its page or document has gone meanwhile. */
function isLost(error: Error): boolean {
  return (
    error instanceof SessionClosed ||
    /target crashed|target navigated|with given id|context/i.test(error.message)
  );
}

/** These events bring along all that the page uploads. A huge upload doesn't fit into one text. */
const WITH_UPLOAD = /^{"method":"(Fetch\.requestPaused|Network\.requestWillBeSent)"/;
const LARGE = 16 * 1024 * 1024;

function withoutUpload(message: Buffer): Buffer {
  if (message.length < LARGE || !WITH_UPLOAD.test(message.toString("latin1", 0, 100))) return message;
  const kept: Buffer[] = [];
  let end = 0;
  for (const name of ['"postData":"', '"bytes":"']) {
    for (let start = message.indexOf(name, end); start >= 0; start = message.indexOf(name, end)) {
      kept.push(message.subarray(end, start + name.length));
      end = endOfText(message, start + name.length);
    }
  }
  return Buffer.concat([...kept, message.subarray(end)]);
}

/** The quote that closes a JSON text: one with an even number of backslashes before it. */
function endOfText(message: Buffer, start: number): number {
  for (let end = message.indexOf('"', start); ; end = message.indexOf('"', end + 1)) {
    let slashes = 0;
    while (message[end - 1 - slashes] === 92) slashes++;
    if (slashes % 2 === 0) return end;
  }
}

/** The browser's DevTools pipe: JSON texts, each ended by a zero byte, for any number of sessions. */
export class Connection {
  readonly browser = new Session(this);
  readonly log: (text: string) => void;
  readonly #input: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #sessions = new Map<string, Session>();
  #lastId = 0;

  constructor(input: Writable, output: Readable, log: (text: string) => void) {
    this.#input = input;
    this.log = log;
    // A write may fail before the browser's end is known. That end then fails every command that waits for an answer.
    input.on("error", () => {});
    output.on("error", () => {});
    const parts: Buffer[] = [];
    output.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        parts.push(chunk.subarray(start, end));
        const message = Buffer.concat(parts.splice(0));
        // Each in a task of its own: else an event would overtake the promise of an earlier answer.
        setImmediate(() => this.#receive(JSON.parse(withoutUpload(message).toString()) as Message));
        start = end + 1;
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
  }

  session(id: string): Session {
    const known = this.#sessions.get(id);
    if (known) return known;
    const session = new Session(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  send(session: Session, method: string, params: object): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (session.isClosed) return reject(new SessionClosed());
      const id = ++this.#lastId;
      this.#waiting.set(id, { session, resolve, reject });
      const text = JSON.stringify({ id, method, params, sessionId: session.id });
      this.#input.write(`${text}\0`);
    });
  }

  /** Ends every session: the browser has gone. */
  close(): void {
    for (const session of [...this.#sessions.values(), this.browser]) this.#end(session);
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      if (message.error) waiting?.reject(new Error(message.error.message));
      else waiting?.resolve(message.result);
      return;
    }
    if (message.method === undefined) return;
    const session = message.sessionId === undefined ? this.browser : this.#sessions.get(message.sessionId);
    session?.raise({ method: message.method, params: message.params });
    if (message.method === "Target.detachedFromTarget") {
      const { sessionId } = message.params as Protocol.Target.DetachedFromTargetEvent;
      const ended = this.#sessions.get(sessionId);
      if (ended) this.#end(ended);
    }
  }

  #end(session: Session): void {
    if (session.isClosed) return;
    if (session.id !== undefined) this.#sessions.delete(session.id);
    session.isClosed = true;
    for (const [id, waiting] of this.#waiting) {
      if (waiting.session !== session) continue;
      this.#waiting.delete(id);
      waiting.reject(new SessionClosed());
    }
    session.closed.raise();
  }
}

/** The protocol of one page, frame or worker, or of the whole browser. */
export class Session {
  /** The browser's own session has none. */
  readonly id: string | undefined;
  readonly closed = new Signal<void>();
  /** Every event, for listeners that pass all of them on. */
  readonly all = new Signal<ProtocolEvent>();
  readonly #connection: Connection;
  readonly #listeners = new Map<string, Signal<unknown>>();
  isClosed = false;

  constructor(connection: Connection, id?: string) {
    this.#connection = connection;
    this.id = id;
  }

  send<M extends Command>(method: M, ...[params]: ParametersOf<M>): Promise<Commands[M]["returnType"]> {
    return this.forward(method, params) as Promise<Commands[M]["returnType"]>;
  }

  /** For a command that others have written, such as the shell or a library: only the browser checks it. */
  async forward(method: string, params: object = {}): Promise<unknown> {
    const mostTries = WANTED_LATER.has(method) ? 6000 : 50;
    for (let tries = 0; ; tries++) {
      try {
        return await this.#connection.send(this, method, params);
      } catch (error) {
        // While a page exchanges its documents, the browser knows none for a moment.
        const isBetween = error instanceof Error && /not attached to an active page/i.test(error.message);
        if (!isBetween || tries >= mostTries) throw error;
        await wait(10);
      }
    }
  }

  /** The session of an id that an event or an answer of this one has named. */
  other(id: string): Session {
    return this.#connection.session(id);
  }

  /** For commands whose answer nobody needs. */
  command<M extends Command>(method: M, ...params: ParametersOf<M>): void {
    this.send(method, ...params).catch((error: Error) => this.failed(method, error));
  }

  /** For a failure that no caller waits for. It is logged, unless the command only came too late for its page. */
  failed(what: string, error: Error): void {
    if (!isLost(error)) this.#connection.log(`${what}: ${error.message}`);
  }

  on<M extends keyof Events>(method: M, listener: (...event: Events[M]) => void): void {
    const signal = this.#listeners.get(method) ?? new Signal<unknown>();
    this.#listeners.set(method, signal);
    signal.listen((event) => listener(...([event] as Events[M])));
  }

  raise(event: ProtocolEvent): void {
    this.all.raise(event);
    this.#listeners.get(event.method)?.raise(event.params);
  }
}
