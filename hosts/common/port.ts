import { Signal } from "../../app/core/signal.ts";
import type { Plain } from "../../app/platform/events.ts";
import type { Port, Ports } from "../../app/platform/ports.ts";

/** One end of a channel that stays in this process. What goes through it is copied. */
export class LocalPort implements Port {
  readonly message = new Signal<{ readonly data: Plain }>();
  readonly closed = new Signal<void>();

  #other: LocalPort | null = null;
  readonly #waiting: Plain[] = [];
  #isStarted = false;
  #isClosed = false;

  static pair(): readonly [LocalPort, LocalPort] {
    const [one, other] = [new LocalPort(), new LocalPort()];
    one.#other = other;
    other.#other = one;
    return [one, other];
  }

  start(): void {
    this.#isStarted = true;
    this.#deliver();
  }

  post(data: Plain): void {
    const other = this.#other;
    if (this.#isClosed || !other) return;
    other.#waiting.push(structuredClone(data));
    other.#deliver();
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    queueMicrotask(() => this.closed.raise());
    this.#other?.close();
  }

  #deliver(): void {
    queueMicrotask(() => {
      if (!this.#isStarted || this.#isClosed) return;
      for (const data of this.#waiting.splice(0)) this.message.raise({ data });
    });
  }
}

export const localPorts: Ports = { createChannel: () => LocalPort.pair() };
