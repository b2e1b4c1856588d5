/*
 * Splits one host line into separate ports. A "port" message makes a CarriedPort, stores it under
 * its number and hands it to the listeners of its channel; later "portMessage" data finds it by
 * that number. What the page posts goes back over the same line with the number. Listeners must be
 * registered before a port is announced, as announcements aren't kept for latecomers.
 */
import type { PagePort } from "../../../app/platform/bridge.ts";
import type { HostLine } from "./host-line.ts";

/** A port that behaves like the engine's own: what arrives waits until the port is started. */
class CarriedPort implements PagePort {
  readonly #line: HostLine;
  readonly #id: number;
  readonly #waiting: unknown[] = [];
  #listener: PagePort["onmessage"] = null;
  #isStarted = false;

  constructor(line: HostLine, id: number) {
    this.#line = line;
    this.#id = id;
  }

  get onmessage(): PagePort["onmessage"] {
    return this.#listener;
  }

  set onmessage(listener: PagePort["onmessage"]) {
    this.#listener = listener;
    this.start();
  }

  start(): void {
    this.#isStarted = true;
    // The queue is emptied before the first delivery, so a listener that calls start() again gets
    // nothing twice.
    for (const data of this.#waiting.splice(0)) this.#listener?.({ data });
  }

  postMessage(data: unknown): void {
    this.#line.tell({ kind: "portMessage", port: this.#id, data });
  }

  close(): void {
    this.#line.tell({ kind: "portClosed", port: this.#id });
  }

  receive(data: unknown): void {
    if (this.#isStarted) this.#listener?.({ data });
    else this.#waiting.push(data);
  }
}

type Listener = (data: unknown, ports: readonly PagePort[]) => void;

/** The ports that the main process has sent to this document. */
export class CarriedPorts {
  readonly #ports = new Map<number, CarriedPort>();
  readonly #listeners = new Set<{ readonly channel: string; readonly hear: Listener }>();

  constructor(line: HostLine) {
    line.listen((message) => {
      if (message.kind === "portMessage") this.#ports.get(message.port)?.receive(message.data);
      if (message.kind !== "port") return;
      const port = new CarriedPort(line, message.port);
      this.#ports.set(message.port, port);
      // Goes through a copy: a listener added while the others hear of this port isn't called for
      // it.
      for (const { channel, hear } of [...this.#listeners]) {
        if (channel === message.channel) hear(message.data, [port]);
      }
    });
  }

  listen(channel: string, hear: Listener): () => void {
    const listener = { channel, hear };
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }
}
