import { Signal } from "../../app/core/signal.ts";
import type { Bridge, Sender } from "../../app/platform/bridge.ts";
import type { Plain } from "../../app/platform/events.ts";

type Handler = (sender: Sender, ...arguments_: Plain[]) => unknown;

/** The main process's end of the bridge, for all pages. Each host brings it what pages have sent, already copied. */
export class BridgeHub implements Bridge {
  readonly #handlers = new Map<string, Handler>();
  readonly #channels = new Map<string, Signal<{ readonly sender: Sender; readonly value: Plain }>>();

  handle(operation: string, handler: Handler): void {
    if (this.#handlers.has(operation)) throw new Error(`"${operation}" has its handler already.`);
    this.#handlers.set(operation, handler);
  }

  hear(channel: string, listener: (sender: Sender, value: Plain) => void): () => void {
    const signal = this.#channels.get(channel) ?? new Signal();
    this.#channels.set(channel, signal);
    return signal.listen(({ sender, value }) => listener(sender, value));
  }

  /** A page's call. Fails with the handler's own message, whatever the handler has thrown. */
  async answer(operation: string, sender: Sender, arguments_: readonly Plain[]): Promise<unknown> {
    const handler = this.#handlers.get(operation);
    if (!handler) throw new Error(`Nobody answers "${operation}".`);
    try {
      return await handler(sender, ...arguments_);
    } catch (error) {
      throw new Error(error instanceof Error ? error.message : String(error));
    }
  }

  /** A page's message without a reply. */
  deliver(channel: string, sender: Sender, value: Plain): void {
    this.#channels.get(channel)?.raise({ sender, value });
  }
}
