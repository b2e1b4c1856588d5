import type { Clock } from "../../core/clock.ts";
import type { Page } from "../../platform/pages.ts";
import { withoutFragment } from "../surface/surface-addresses.ts";

/** What the agent's click makes a page tell of itself may come so much later. */
const ECHO_MS = 300;

/** One click of the agent for a file, in a tab in which the user may click too. */
export class DownloadAttempt {
  readonly #link: string | null;
  /** From then on whoever presses is the user. */
  #clickedUntil = Number.POSITIVE_INFINITY;
  #hasUserPressed = false;
  readonly #clock: Clock;
  readonly end: () => void;

  /** `link` is where the clicked element leads, if it is a link. */
  constructor(clock: Clock, page: Page, link: string | null) {
    this.#clock = clock;
    this.#link = link;
    this.end = page.pressed.listen(() => {
      this.#hasUserPressed ||= clock.monotonic() > this.#clickedUntil;
    });
  }

  clicked(): void {
    this.#clickedUntil = this.#clock.monotonic() + ECHO_MS;
  }

  /** Whether a file is the agent's that was first asked for there. */
  claims(address: string): boolean {
    if (!this.#hasUserPressed) return true;
    return this.#link !== null && withoutFragment(address) === withoutFragment(this.#link);
  }
}
