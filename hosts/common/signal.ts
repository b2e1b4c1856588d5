import type { Happening, Refusable } from "../../app/platform/events.ts";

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

/** Raises a refusable event and answers whether anybody refused it before returning. */
export function refused<T extends Refusable>(signal: Signal<T>, event: Omit<T, "refuse">): boolean {
  let isOpen = true;
  let isRefused = false;
  signal.raise({
    ...event,
    refuse: () => {
      if (isOpen) isRefused = true;
    },
  } as T);
  isOpen = false;
  return isRefused;
}

/** A question that has one rule; setting a second one throws. */
export class Rule<F extends (...arguments_: never[]) => unknown> {
  #answer: F | null = null;
  readonly #name: string;

  constructor(name: string) {
    this.#name = name;
  }

  set(answer: F): void {
    if (this.#answer) throw new Error(`${this.#name} already has its rule.`);
    this.#answer = answer;
  }

  get answer(): F | null {
    return this.#answer;
  }
}
