import type { Clock } from "./clock.ts";
import type { DesktopLog } from "./desktop-log.ts";
import type { LogDetail } from "./desktop-log-file.ts";

export type DesktopStartupStage =
  | "profile-inspect"
  | "profile-reconcile"
  | "orphan-owner"
  | "gateway-spawn"
  | "core-ready"
  | "ownership"
  | "legacy-ready"
  | "websocket-connected"
  | "tool-ready";

export interface StartupStageAttempt {
  readonly id: number;
  readonly startedAt: number;
  lastStage: DesktopStartupStage | null;
  finished: boolean;
}

/** Logs how far each attempt to open the application came. A stage is logged when it differs from the last one. */
export class StartupStages {
  readonly #clock: Clock;
  readonly #log: DesktopLog;
  #sequence = 0;
  #current: StartupStageAttempt | null = null;

  /** Takes the start-up log, which adds the time since the process started. */
  constructor(clock: Clock, startupLog: DesktopLog) {
    this.#clock = clock;
    this.#log = startupLog;
  }

  begin(): StartupStageAttempt {
    this.#sequence += 1;
    const attempt: StartupStageAttempt = {
      id: this.#sequence,
      startedAt: this.#clock.wall(),
      lastStage: null,
      finished: false,
    };
    this.#current = attempt;
    this.#log("startup_stage_attempt_started", { attemptId: attempt.id });
    return attempt;
  }

  observe(stage: DesktopStartupStage, detail?: LogDetail): void {
    const attempt = this.#current;
    if (!attempt || attempt.finished || attempt.lastStage === stage) return;
    attempt.lastStage = stage;
    this.#log("startup_stage", {
      attemptId: attempt.id,
      stage,
      stageElapsedMs: this.#elapsed(attempt),
      ...detail,
    });
  }

  finish(attempt: StartupStageAttempt, outcome: "success" | "fail" | "cancel", detail?: LogDetail): void {
    if (attempt.finished) return;
    attempt.finished = true;
    this.#log("startup_stage_attempt_finished", {
      attemptId: attempt.id,
      outcome,
      durationMs: this.#elapsed(attempt),
      lastStage: attempt.lastStage,
      ...detail,
    });
    if (this.#current === attempt) this.#current = null;
  }

  #elapsed(attempt: StartupStageAttempt): number {
    return Math.max(0, this.#clock.wall() - attempt.startedAt);
  }
}
