import { Signal } from "../../app/core/signal.ts";
import type { Happening } from "../../app/platform/events.ts";

const LAST_WORDS_MS = 3000;

/** A page may have saved something as it was closed. That is still on its way, and nobody tells when it has arrived. */
export function whenLastWordsAreOut(): Promise<void> {
  return new Promise((resolve) => {
    // Nobody has to quit later for that.
    setTimeout(resolve, LAST_WORDS_MS).unref();
  });
}

/** Who still needs a thing that is about to go. */
export class Needs {
  readonly #over = new Signal<void>();
  #count = 0;

  /** From now on, until this has happened. */
  until(end: Happening<unknown>): void {
    this.#count++;
    const stop = end.listen(() => {
      stop();
      this.#count--;
      if (this.#count === 0) this.#over.raise();
    });
  }

  async whenOver(): Promise<void> {
    if (this.#count > 0) await new Promise<void>((resolve) => this.#over.listen(resolve));
  }
}
