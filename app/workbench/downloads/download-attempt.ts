import type { Clock } from "../../core/clock.ts";
import { withoutFragment } from "../surface/surface-addresses.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/** How much later the engine may report the agent's own click. */
const ECHO_MS = 300;

/** One click of the agent for a file, in a tab in which the user may click too, also while the agent waits for a covered link. */
export class DownloadAttempt {
  readonly #link: string | null;
  /** Until that time, a press in the page is the agent's. Before the agent's click, it is always the user's. */
  #clickedUntil = Number.NEGATIVE_INFINITY;
  #hasPressed = false;
  #hasUserPressed = false;
  readonly #clock: Clock;
  readonly #stopListening: readonly (() => void)[];

  /** `link` is where the clicked element leads, if it is a link. */
  constructor({ contents, manager, userAtWork }: NativeWorkbenchSurfaceRecord, link: string | null) {
    this.#clock = manager.options.clock;
    this.#link = link;
    this.#stopListening = [
      contents.pressed.listen(() => {
        this.#hasUserPressed ||= this.#clock.monotonic() > this.#clickedUntil;
      }),
      userAtWork.agentPressed.listen(() => this.#presses()),
    ];
  }

  clicked(): void {
    this.#clickedUntil = this.#clock.monotonic() + ECHO_MS;
  }

  /** Whether a file that was first asked for at this address is the agent's. Without an address: whether any file may be. */
  claims(address?: string): boolean {
    if (!this.#hasPressed) return false;
    if (!this.#hasUserPressed || address === undefined) return true;
    return this.#link !== null && withoutFragment(address) === withoutFragment(this.#link);
  }

  end(): void {
    for (const stop of this.#stopListening) stop();
  }

  #presses(): void {
    this.#hasPressed = true;
    this.#clickedUntil = Number.POSITIVE_INFINITY;
    // A button leads to no address, so only the order of the presses tells whose file it brings.
    if (this.#link === null) this.#hasUserPressed = false;
  }
}
