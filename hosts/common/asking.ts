import type { Signal } from "../../app/core/signal.ts";
import type { Refusable } from "../../app/platform/events.ts";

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
