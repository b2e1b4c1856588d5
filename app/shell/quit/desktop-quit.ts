import type { ChildProcess } from "node:child_process";
import type { DesktopExitPhase } from "../../core/exit-state.ts";
import { messageOf } from "../../core/message-of.ts";
import type { MessageKey } from "../../core/messages/en.ts";
import { hasGatewayProcessExited } from "../../gateway/gateway-children.ts";
import { OwnedGatewayQuit } from "../../gateway/stop/owned-gateway-quit.ts";
import type { Refusable } from "../../platform/events.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { DesktopQuitDeps } from "./quit-deps.ts";
import type { DesktopQuitDialogDecision, DesktopQuitDialogOptions } from "./quit-dialog.ts";
import { QuitDrain } from "./quit-drain.ts";
import { QuitHold } from "./quit-hold.ts";

/** The reasons for the log, by the text that the user gets. */
const FAILURE_REASONS = {
  "quit.manualRecovery": "Gateway exited without confirmed process-tree cleanup",
  "quit.accountFailed": "account shutdown has not settled",
  "quit.failed": "Gateway quit did not complete safely",
};

/**
 * Every way out of the application leads through here. A quit waits for the user's consent and for running writers,
 * ends everything that was started, and only then ends the process; or it fails, says why, and can be tried again.
 */
export class DesktopQuit {
  readonly #deps: DesktopQuitDeps;
  readonly #hold: QuitHold;
  readonly #gateways: OwnedGatewayQuit;
  #waitsForWriters = false;
  /** The running drain, until the process ends or the quit has failed. */
  quitGatewayDrainPromise: Promise<void> | null = null;
  /** The text that tells how the exit goes: the tray's tooltip and status line. */
  appExitStatusKey: MessageKey = "tray.running";

  constructor(deps: DesktopQuitDeps) {
    this.#deps = deps;
    const setAppExitPhase = (next: DesktopExitPhase, reason: string) => this.setAppExitPhase(next, reason);
    this.#hold = new QuitHold(deps, setAppExitPhase);
    this.#gateways = new OwnedGatewayQuit({
      ...deps,
      ...deps.gateway,
      platform: deps.application.platform,
      setAppExitPhase,
      setQuitStatus: (key) => this.setQuitStatus(key),
    });
  }

  get quitConfirmed(): boolean {
    return this.#hold.quitConfirmed;
  }

  /** A question is open, to a quit or to a close of the main window. */
  isConfirmationPending(): boolean {
    return this.#hold.quitConfirmationPromise !== null;
  }

  showDesktopQuitConfirmation(options: DesktopQuitDialogOptions): Promise<DesktopQuitDialogDecision> {
    return this.#deps.dialog.showDesktopQuitConfirmation(options);
  }

  /**
   * For an update, which ends the application without a quit. Answers whether the user agrees to what that interrupts; nothing is
   * closed yet.
   */
  askBeforeLeaving(): Promise<boolean> {
    return this.#hold.askBeforeLeaving();
  }

  /** A close of the main window passes that window as `closeWindow`. */
  holdQuitForTaskConfirmation(event: Refusable, closeWindow?: AppWindow): boolean {
    return this.#hold.holdQuitForTaskConfirmation(event, closeWindow);
  }

  /** The one way to change the phase: the log, the tray, the Control UI and a missing gateway learn of it. */
  setAppExitPhase(next: DesktopExitPhase, reason: string): void {
    const { exit, gateway, log } = this.#deps;
    const { connection } = gateway;
    if (next !== "running") gateway.lateReadiness.dropLateReadiness();
    const wasSuspended = connection.desktopGatewayConnectionSuspendedForExit();
    log("desktop_exit_phase", { from: exit.phase, to: next, reason });
    exit.phase = next;
    if (connection.desktopGatewayConnectionSuspendedForExit() !== wasSuspended) {
      connection.publishGatewayConnection();
    }
    this.setQuitStatus(this.#statusKeyOf(next));
    gateway.return.settle();
  }

  setQuitStatus(key: MessageKey): void {
    this.appExitStatusKey = key;
    this.#deps.tray.rebuildWindowsTrayMenu();
  }

  #statusKeyOf(phase: DesktopExitPhase): MessageKey {
    const { exit, recovery } = this.#deps;
    if (phase === "running") return "tray.running";
    if (phase === "failed" || phase === "terminating") return `quit.${phase}`;
    if (exit.updateApplying) return "quit.updating";
    if (phase !== "deferred") return "quit.exiting";
    if (recovery.desktopCleanupBusy) return "quit.cleaning";
    return recovery.recoveryOperationBusy ? "quit.migrating" : "quit.saving";
  }

  /** A quit like every other, and then a new start. When the quit is declined, the application just goes on. */
  restart(): void {
    this.#hold.startsAgain = true;
    this.#deps.application.quit();
  }

  /** Hears every signal to end: a repeated one joins the running drain instead of leaving the gateway behind. */
  shutdownFromSignal(): void {
    // A signal means that the application must go, also in the middle of a restart.
    this.#hold.startsAgain = false;
    if (!this.quitGatewayDrainPromise) this.#hold.hearSignal();
    this.#deps.application.quit();
  }

  /** Decides about every quit, whoever asked for it: it may go on now, or it is refused and comes back later. */
  handleBeforeQuit(event: Refusable): void {
    const { departure, exit, gateway, updates, writers } = this.#deps;
    if (exit.systemSessionEnding) {
      exit.isQuitting = true;
      // Windows waits for nobody.
      this.#commitAtOnce("Windows session ending");
      gateway.stop.stopGateway();
      return;
    }
    if (exit.updateApplying) return this.#deferToUpdate(event);
    if (this.quitGatewayDrainPromise) return event.refuse();
    if (this.#hold.holdQuitForTaskConfirmation(event)) return;

    departure.note("quitting");
    updates.stopScheduler();
    if (writers.activeCount > 0 || this.#waitsForWriters) return this.#deferToWriters(event);
    this.#beginExit(event);
  }

  /** Ends the application: at once after a signal when nothing has to end first, and otherwise with a drain. */
  #beginExit(event: Refusable): void {
    const { exit, gateway, leaving, log, writers } = this.#deps;
    const { stop } = gateway;
    this.#hold.quitWriterAdmission ??= writers.close("quit");
    log("before_quit", { platform: this.#deps.application.platform, gatewayDrainInFlight: false });
    exit.isQuitting = true;
    gateway.restart.cancelGatewayUnexpectedExitRestart("Desktop quit confirmed");

    const isFromSignal = this.#hold.quitFromSignal;
    const children = isFromSignal ? stop.liveLifecycleOwnedGatewayProcesses() : this.#hold.ownedChildren();
    const hasNothingToEnd =
      children.length === 0 &&
      gateway.cleanup.quitUnconfirmedProcessTrees.size === 0 &&
      leaving.roomsThatMustDrain().length === 0;
    if (isFromSignal && hasNothingToEnd) {
      this.#commitAtOnce("no lifecycle-owned Gateway remains");
      stop.stopGateway();
      return;
    }
    event.refuse();
    this.quitGatewayDrainPromise = this.#drain(children, isFromSignal);
  }

  /** The last event of a quit that nobody refused, and the only one when the user's session breaks off. */
  handleWillQuit(): void {
    this.#deps.exit.isQuitting = true;
    this.#deps.gateway.stop.stopGateway();
    this.#deps.leaving.leave();
  }

  #deferToUpdate(event: Refusable): void {
    const { exit, gateway, log } = this.#deps;
    if (exit.updateInstallHandoffReady) return this.#commitAtOnce("desktop updater owns exit");
    event.refuse();
    if (!gateway.connection.desktopGatewayConnectionSuspendedForExit()) {
      this.setAppExitPhase("deferred", "waiting for desktop update handoff");
    }
    exit.quitRequestedDuringUpdateDrain = true;
    log("quit_deferred_for_update_drain");
  }

  #deferToWriters(event: Refusable): void {
    const { application, exit, log, writers } = this.#deps;
    event.refuse();
    this.setAppExitPhase("deferred", "waiting for desktop writers");
    if (this.#waitsForWriters) return;
    this.#waitsForWriters = true;
    this.#hold.quitWriterAdmission ??= writers.close("quit");
    exit.isQuitting = false;
    log("quit_deferred_for_profile_writer", { activeWriters: writers.activeCount });
    void writers.waitForAtMost(0).then(() => {
      this.#waitsForWriters = false;
      application.quit();
    });
  }

  #commitAtOnce(reason: string): void {
    this.setAppExitPhase("committed", reason);
    this.#deps.leaving.drop();
    this.#deps.leaving.leave();
  }

  async #drain(children: readonly ChildProcess[], isFromSignal: boolean): Promise<void> {
    this.setAppExitPhase("draining", "stopping lifecycle-owned Gateway");
    const drain = new QuitDrain(this.#deps, this.#gateways, children, isFromSignal);
    const { succeeded, mustStay } = await drain.run();
    if (mustStay || (isFromSignal && !succeeded)) {
      this.quitGatewayDrainPromise = null;
      this.#hold.startsAgain = false;
      // So far, the accounts are the only room that must drain, so the text for the user speaks of them.
      this.showDesktopQuitFailure(mustStay);
      return;
    }
    try {
      this.#finish(succeeded, isFromSignal);
    } catch (error) {
      this.#deps.log("quit_finalize_failed", {
        error: messageOf(error),
      });
    }
    this.#deps.leaving.leave();
    if (this.#hold.startsAgain) this.#deps.application.startAgain();
    // A user who has confirmed the quit is never left with a half-stopped application.
    this.#deps.application.exitNow(0);
  }

  #finish(succeeded: boolean, isFromSignal: boolean): void {
    const { application, gateway, log } = this.#deps;
    const { stop } = gateway;
    if (!isFromSignal && application.platform === "win32") {
      for (const { controller } of stop.gatewayProcessTreeTerminations.values()) controller.abort();
    }
    for (const child of stop.liveLifecycleOwnedGatewayProcesses()) {
      try {
        this.#gateways.forceOwnedGatewayForQuit(child);
      } catch (error) {
        log("quit_gateway_final_signal_failed", {
          pid: child.pid ?? null,
          error: messageOf(error),
        });
      }
    }
    const rootExited = stop.liveLifecycleOwnedGatewayProcesses().length === 0;
    log("quit_cleanup_finished", { rootExited, cleanupConfirmed: succeeded });
    this.setAppExitPhase(
      "committed",
      succeeded ? "all lifecycle-owned Gateways exited" : "quit completed with unconfirmed process cleanup",
    );
  }

  /** The application stays, and accepts nothing but another quit. */
  showDesktopQuitFailure(accountShutdownFailed = false): void {
    const { departure, dialogs, exit, gateway, log, text } = this.#deps;
    const { cleanup, connection, stop } = gateway;
    // The process id of an exited child can no longer lead to what it had started.
    const needsManualRecovery = [...cleanup.quitUnconfirmedProcessTrees].some(
      (child) => hasGatewayProcessExited(child) && !cleanup.gatewayProcessCleanupContexts.has(child),
    );
    const key = needsManualRecovery
      ? "quit.manualRecovery"
      : accountShutdownFailed
        ? "quit.accountFailed"
        : "quit.failed";
    exit.isQuitting = true;
    departure.forget();
    this.setAppExitPhase("failed", FAILURE_REASONS[key]);
    this.setQuitStatus(key);
    connection.transitionGatewayConnection({ status: "error", error: text(key) });
    log(accountShutdownFailed ? "quit_account_shutdown_pending" : "quit_gateway_still_running", {
      pids: stop.liveLifecycleOwnedGatewayProcesses().map(({ pid }) => pid),
      needsManualRecovery,
    });
    dialogs.showErrorBox(text(key), text(`${key}Detail`)).catch(() => {});
  }
}
