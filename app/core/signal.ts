import type { Happening } from "../platform/events.ts";

/** A happening that its owner can raise. A listener that throws does not keep the others from hearing. */
export class Signal<T> implements Happening<T> {
  readonly #listeners: { readonly call: (event: T) => void }[] = [];

  listen(listener: (event: T) => void): () => void {
    const entry = { call: listener };
    this.#listeners.push(entry);
    return () => {
      const index = this.#listeners.indexOf(entry);
      if (index >= 0) this.#listeners.splice(index, 1);
    };
  }

  raise(event: T): void {
    for (const entry of [...this.#listeners]) {
      try {
        entry.call(event);
      } catch (error) {
        // The failure still ends up where every unhandled one does, after the others have heard the event.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
