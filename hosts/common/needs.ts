import { Signal } from "../../app/core/signal.ts";
import type { Happening } from "../../app/platform/events.ts";

const LAST_REQUESTS_MS = 3000;

/**
 * A page that was closed may have sent a last request, to save something. Nothing tells when that has arrived, so this only waits
 * a while.
 */
export function afterLastRequests(): Promise<void> {
  return new Promise((resolve) => {
    // The application can end without waiting for this.
    setTimeout(resolve, LAST_REQUESTS_MS).unref();
  });
}

/** Knows whether a thing that is about to go is still needed. */
export class Needs {
  readonly #over = new Signal<void>();
  #count = 0;

  /** The thing is needed until this has happened. */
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
