import { Signal } from "../../app/core/signal.ts";
import type { Happening } from "../../app/platform/events.ts";

/** Who still needs a thing that is about to go. */
export class Needs {
  readonly #over = new Signal<void>();
  #count = 0;

  get areOver(): boolean {
    return this.#count === 0;
  }

  /** From now on, until this has happened. */
  until(end: Happening<unknown>): void {
    this.#count++;
    const stop = end.listen(() => {
      stop();
      this.#count--;
      if (this.areOver) this.#over.raise();
    });
  }

  async whenOver(): Promise<void> {
    if (!this.areOver) await new Promise<void>((resolve) => this.#over.listen(resolve));
  }
}
