import { AccountError } from "../../account/account-error.ts";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { MessageKey } from "../../core/messages/en.ts";
import type { Updater } from "../../platform/updater.ts";
import type { UpdateDialog, UpdateDialogs } from "../update-dialogs.ts";
import type { HoldForUpdate, UpdateHold } from "../update-hold.ts";
import { beginUpdateReport, type UpdateReport, type UpdateReportsDeps } from "../update-reports.ts";
import type { DesktopUpdateSnapshot } from "../update-snapshot.ts";
import type { UpdateState } from "../update-state.ts";

const ACCOUNTS_TIMEOUT_MS = 30_000;

export interface NativeHandoffDeps extends UpdateReportsDeps {
  readonly clock: Clock;
  readonly dialogs: UpdateDialogs;
  readonly hold: HoldForUpdate;
  readonly log: DesktopLog;
  readonly state: UpdateState;
  readonly telemetry: UpdateReportsDeps["telemetry"] & {
    markUpdateHandoff(newVersion: string): void;
    clearUpdateHandoff(): void;
  };
  readonly updater: Pick<Updater, "failed" | "quitAndInstall">;
  text(key: MessageKey): string;
  /** The quit has passed: there is no way back. */
  hasLeft(): boolean;
}

/** One try to hand over. */
interface Attempt {
  readonly version: string;
  readonly hold: UpdateHold;
  readonly report: UpdateReport;
}

/**
 * Hands the application over to the native updater, when nobody writes and no gateway lives. The updater may say much
 * later that it can't install after all; until the application has left, that leads back to a running one.
 */
export class NativeHandoff {
  readonly #deps: NativeHandoffDeps;

  constructor(deps: NativeHandoffDeps) {
    this.#deps = deps;
  }

  async apply(version: string): Promise<void> {
    const { state, text } = this.#deps;
    const hold = this.#deps.hold("auto-updater", "preparing downloaded update");
    const attempt = { version, hold, report: beginUpdateReport(this.#deps, "install") };
    try {
      hold.closeWriters("apply downloaded update");
      if (!(await this.#areAccountsSaved(hold))) {
        const message = "update.accountSaveFailed";
        return this.#recover(attempt, { message }, { error: text(message), errorCode: "install_failed" });
      }
      state.downloadedUpdateVersion = null;
      state.setDesktopUpdateState({
        status: "applying",
        latestVersion: version,
        progress: 100,
        error: null,
      });
      const isStopped = await hold.stopGateways("stopping Gateway for downloaded update");
      if (!isStopped || !hold.isStill) {
        attempt.report("timeout", { newVersion: version, errorCode: "gateway_shutdown_timeout" });
        return this.#recover(attempt, { detail: text("update.gatewayShutdownTimeout") });
      }
      this.#handOver(attempt);
    } catch (error) {
      this.#notInstalled(attempt, error);
    }
  }

  /** False when the accounts take too long, or could not be written down. Other writers may take as long as they need. */
  async #areAccountsSaved(hold: UpdateHold): Promise<boolean> {
    const { clock, log } = this.#deps;
    const deadline = new AbortController();
    const stopClock = clock.after(ACCOUNTS_TIMEOUT_MS, () => deadline.abort());
    try {
      await hold.waitForWriters(deadline.signal);
      return true;
    } catch (failure) {
      const error = failure instanceof AccountError ? failure.code : "ACCOUNT_STORAGE_UNAVAILABLE";
      log("update_account_drain_failed", { error });
      return false;
    } finally {
      stopClock();
    }
  }

  /** There must be no `await` between the last look at the gateways and this. */
  #handOver(attempt: Attempt): void {
    const { telemetry, updater } = this.#deps;
    telemetry.markUpdateHandoff(attempt.version);
    attempt.hold.commit("handing off to desktop updater");
    let isOver = false;
    const fail = (error: unknown) => {
      if (isOver || this.#deps.hasLeft()) return;
      isOver = true;
      stopListening();
      this.#notInstalled(attempt, error);
    };
    const stopListening = updater.failed.listen(({ error }) => fail(error));
    try {
      updater.quitAndInstall();
    } catch (error) {
      // The updater may have reported the same failure already.
      fail(error);
    }
  }

  #notInstalled(attempt: Attempt, error: unknown): void {
    this.#deps.telemetry.clearUpdateHandoff();
    attempt.report("fail", { newVersion: attempt.version, errorCode: "install_failed" });
    this.#recover(attempt, { detail: messageOf(error) });
  }

  /** The application goes on, and still offers the update. */
  #recover(
    { version, hold }: Attempt,
    dialog: Partial<UpdateDialog>,
    told: Pick<DesktopUpdateSnapshot, "error" | "errorCode"> = { error: null, errorCode: null },
  ): void {
    const { dialogs, state } = this.#deps;
    hold.release();
    state.downloadedUpdateVersion = version;
    state.setDesktopUpdateState({ status: "downloaded", latestVersion: version, progress: 100, ...told });
    // A user who quits anyway doesn't have to read it.
    if (!hold.hasQuitWaiting) {
      const title = "update.errorTitle";
      dialogs.showUpdateDialog({ kind: "error", title, message: title, ...dialog }).catch(() => {});
    }
    hold.end();
  }
}
