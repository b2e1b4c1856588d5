/*
 * Answers the loss of a renderer with at most one reload, and settles how that reload ended.
 * recover() withdraws the attempt before it, checks that the application still runs and that the
 * budget is not spent, then passes its generation to #reload. There a finished load, a failed
 * reload and a timer compete, and the first to report wins. A failed attempt starts no other: that
 * takes another call of recover().
 */
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { LoadError } from "../../platform/pages.ts";
import type { AppWindow } from "../../platform/windows.ts";

const RECOVERY_TIMEOUT_MS = 30_000;
const BUDGET_WINDOW_MS = 60_000;
const BUDGET = 3;

type Outcome = "ready" | "stale" | "timeout" | "reload-failed";

export interface RendererRecoveryDeps {
  readonly clock: Clock;
  readonly exit: ExitState;
  readonly log: DesktopLog;
}

/** Reloads the main window's page after its renderer was lost: three times in a minute, unless one succeeds. */
export class RendererRecovery {
  readonly #deps: RendererRecoveryDeps;
  readonly #window: AppWindow;
  /** Only the newest loss may report that the page is back. */
  #generation = 0;
  #cancel: (() => void) | null = null;
  #budgetStartedAt = 0;
  /**
   * Counts reloads when they are scheduled, not when they fail; a success sets it back to zero.
   */
  #failures = 0;

  constructor(deps: RendererRecoveryDeps, window: AppWindow) {
    this.#deps = deps;
    this.#window = window;
  }

  /** The renderer is gone. */
  recover(): void {
    const { clock, exit, log } = this.#deps;
    this.#generation += 1;
    const generation = this.#generation;
    this.#cancel?.();
    if (exit.isQuitting || exit.phase !== "running" || this.#window.isDestroyed) {
      log("renderer_recovery_suppressed", { generation, reason: "lifecycle_not_running" });
      return;
    }
    const now = clock.wall();
    // The minute starts at a loss. If none succeeds, losses at 0, 10 and 20 seconds are reloaded,
    // one at 30 is refused, and one at 60 opens a new minute.
    if (now - this.#budgetStartedAt >= BUDGET_WINDOW_MS) {
      this.#budgetStartedAt = now;
      this.#failures = 0;
    }
    if (this.#failures >= BUDGET) {
      log("renderer_recovery_exhausted", { generation, failures: this.#failures });
      return;
    }
    this.#failures += 1;
    log("renderer_recovery_scheduled", { generation, attempt: this.#failures });
    this.#reload(generation);
  }

  #reload(generation: number): void {
    const { clock, log } = this.#deps;
    const { page } = this.#window;
    let isOver = false;
    const finish = (outcome: Outcome) => {
      if (isOver) return;
      isOver = true;
      stopTimer();
      stopListening();
      if (this.#cancel === cancel) this.#cancel = null;
      if (outcome === "ready") {
        this.#failures = 0;
        log("renderer_recovery_ready", { generation, rendererPid: page.processId });
      } else if (outcome !== "stale") {
        log("renderer_recovery_failed", { generation, outcome });
      }
    };
    const cancel = () => finish("stale");
    this.#cancel = cancel;
    // finish calls both stop functions, so neither the timer nor the listener may report before
    // both constants are set.
    const stopTimer = clock.after(RECOVERY_TIMEOUT_MS, () => finish("timeout"));
    const stopListening = page.loadFinished.listen(() =>
      finish(generation === this.#generation ? "ready" : "stale"),
    );
    page.reload().catch((error: LoadError) => {
      // Another load took over: the page is back when that one finishes.
      if (error.code !== "ERR_ABORTED") finish("reload-failed");
    });
  }
}
