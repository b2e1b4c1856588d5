import { Signal } from "../../app/core/signal.ts";
import type { Plain } from "../../app/platform/events.ts";
import type { Port, Ports } from "../../app/platform/ports.ts";

export class MemoryPort implements Port {
  readonly message = new Signal<{ readonly data: Plain }>();
  readonly closed = new Signal<void>();

  #other: MemoryPort | null = null;
  readonly #waiting: Plain[] = [];
  #isStarted = false;
  #isClosed = false;

  static pair(): readonly [MemoryPort, MemoryPort] {
    const [one, other] = [new MemoryPort(), new MemoryPort()];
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

export const memoryPorts: Ports = { createChannel: () => MemoryPort.pair() };
