/*
 * Times one save and logs its course. The constructor logs the start at once, each stage writes an
 * event before and after its operation, and the marks and `recordReturned` only set fields that
 * `finish` writes out in one closing event. So one object serves one save, and `finish` has to
 * come last, on the way out of both a return and an exception.
 */
import type { Clock } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import type { OnboardingSaveResult } from "./onboarding-results.ts";

export type OnboardingSaveStage =
  "primary_recovery_inspect" | "pending_setup_read" | "settings_persist" | "local_finalize" | "flow_handoff";

/**
 * Notes in the desktop log how long a save and each of its stages took, and nothing of what was saved. It never changes
 * how the save ends.
 */
export class OnboardingSaveTelemetry {
  readonly #attempt: number;
  readonly #sink: DesktopLog;
  readonly #clock: Pick<Clock, "monotonic">;
  readonly #overallStartedAt: number;
  /**
   * Stays set after its stage has finished, so beside a thrown outcome it tells how far the save
   * came.
   */
  #lastStage: OnboardingSaveStage | null = null;
  /**
   * Holds until `recordReturned` replaces it, so a save that ends in an exception needs no report
   * of its own.
   */
  #terminalOutcome: "ok" | "returned_error" | "threw" = "threw";
  #terminalCode: string | null = null;
  #writerAdmitted = false;
  #settingsPersistedConfirmed = false;
  #finished = false;

  constructor(
    save: { readonly attempt: number; readonly packaged: boolean },
    sink: DesktopLog,
    clock: Pick<Clock, "monotonic">,
  ) {
    this.#attempt = save.attempt;
    this.#sink = sink;
    this.#clock = clock;
    this.#overallStartedAt = clock.monotonic();
    this.#write("onboarding_save_started", { packaged: save.packaged });
  }

  async stage<T>(stage: OnboardingSaveStage, operation: () => Promise<T>): Promise<T> {
    const finished = this.#begin(stage);
    try {
      const value = await operation();
      finished("completed");
      return value;
    } catch (error) {
      finished("threw");
      throw error;
    }
  }

  /** For a stage in which nothing else may run between its steps. */
  stageSync<T>(stage: OnboardingSaveStage, operation: () => T): T {
    const finished = this.#begin(stage);
    try {
      const value = operation();
      finished("completed");
      return value;
    } catch (error) {
      finished("threw");
      throw error;
    }
  }

  markWriterAdmitted(): void {
    this.#writerAdmitted = true;
  }

  markSettingsPersistedConfirmed(): void {
    this.#settingsPersistedConfirmed = true;
  }

  /**
   * Gives its argument back, so the caller can wrap the value it returns.
   */
  recordReturned(result: OnboardingSaveResult): OnboardingSaveResult {
    this.#terminalOutcome = result.ok ? "ok" : "returned_error";
    this.#terminalCode = result.ok ? null : result.code;
    return result;
  }

  finish(): void {
    // A second call writes nothing, so the closing event appears once at most.
    if (this.#finished) return;
    this.#finished = true;
    this.#write("onboarding_save_finished", {
      totalDurationMs: this.#since(this.#overallStartedAt),
      outcome: this.#terminalOutcome,
      writerAdmitted: this.#writerAdmitted,
      settingsPersistedConfirmed: this.#settingsPersistedConfirmed,
      lastStage: this.#lastStage,
      ...(this.#terminalCode && { code: this.#terminalCode }),
    });
  }

  #begin(stage: OnboardingSaveStage): (outcome: "completed" | "threw") => void {
    this.#lastStage = stage;
    this.#write("onboarding_save_stage_started", { stage });
    // Read after the start event is written, so the time the sink takes for it isn't counted.
    const startedAt = this.#clock.monotonic();
    return (outcome) =>
      this.#write("onboarding_save_stage_finished", { stage, durationMs: this.#since(startedAt), outcome });
  }

  #since(start: number): number {
    // Whole and never negative: a difference of 12.6 gives 13, and one of -3 gives 0.
    return Math.max(0, Math.round(this.#clock.monotonic() - start));
  }

  #write(event: string, detail: Readonly<Record<string, unknown>>): void {
    this.#sink(event, { attempt: this.#attempt, ...detail });
  }
}
