import type { Clock } from "../core/clock.ts";

export interface UpdateCheckSchedulerDeps {
  readonly clock: Clock;
  readonly repeatDelayMs: number;
  runCheck(): Promise<void>;
  canCheck(): boolean;
}

/**
 * Runs one check at a time, and the next one `repeatDelayMs` after the last has ended. A request that comes during a check joins
 * it.
 */
export class UpdateCheckScheduler {
  readonly #deps: UpdateCheckSchedulerDeps;
  #cancelTimer: (() => void) | null = null;
  #inFlight: Promise<void> | null = null;
  #isStarted = false;
  #isStopped = false;
  #isManual = false;

  constructor(deps: UpdateCheckSchedulerDeps) {
    this.#deps = deps;
  }

  start(initialDelayMs: number): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    if (!this.#inFlight) this.#schedule(initialDelayMs);
  }

  /** Stops for good. A check that runs still comes to its end. */
  stop(): void {
    this.#isStopped = true;
    this.#cancelTimer?.();
    this.#cancelTimer = null;
  }

  /** The user waits for the check that runs, and hears of its failure. */
  get manualRequestPending(): boolean {
    return this.#isManual;
  }

  /** Answers the same, once. */
  consumeManualRequest(): boolean {
    const wasManual = this.#isManual;
    this.#isManual = false;
    return wasManual;
  }

  /** Completes with the check that runs, at once when there can be none, and fails as the check does. */
  async request(isManual: boolean): Promise<void> {
    if (this.#isStopped) return;
    if (!this.#inFlight) {
      if (!this.#deps.canCheck()) {
        // A timer that came at a bad moment must not be the last one.
        if (this.#isStarted && !this.#cancelTimer) this.#schedule(this.#deps.repeatDelayMs);
        return;
      }
      this.#cancelTimer?.();
      this.#cancelTimer = null;
      this.#inFlight = this.#run();
    }
    if (isManual) this.#isManual = true;
    return this.#inFlight;
  }

  async #run(): Promise<void> {
    // First `request` has to note whether the user has asked: the check reads that.
    await Promise.resolve();
    try {
      await this.#deps.runCheck();
    } finally {
      this.#inFlight = null;
      this.#isManual = false;
      if (this.#isStarted) this.#schedule(this.#deps.repeatDelayMs);
    }
  }

  #schedule(delayMs: number): void {
    this.#cancelTimer?.();
    if (this.#isStopped) return;
    this.#cancelTimer = this.#deps.clock.after(delayMs, () => {
      this.#cancelTimer = null;
      this.request(false).catch(() => {});
    });
  }
}
