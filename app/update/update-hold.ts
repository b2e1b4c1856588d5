import type { DesktopAccounts } from "../account/desktop-accounts.ts";
import type { AccountMaintenancePause } from "../account/maintenance-pause.ts";
import type { Clock } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import type { DesktopExitPhase, ExitState } from "../core/exit-state.ts";
import type { CloseToken, DesktopWriterAdmission } from "../core/writer-admission.ts";
import type { GatewaySupervision } from "../gateway/gateway-supervision.ts";
import type { GatewayPause } from "../gateway/start/gateway-return.ts";
import type { LateReadiness, LateReadinessObservation } from "../gateway/start/late-readiness.ts";
import type { GatewayStop } from "../gateway/stop/gateway-stop.ts";
import type { GatewayProcessCleanup } from "../gateway/stop/process-tree-cleanup.ts";
import type { Application } from "../platform/application.ts";

export interface UpdateHoldDeps {
  readonly accounts: Pick<DesktopAccounts, "pauseForMaintenance">;
  readonly application: Pick<Application, "quit">;
  readonly clock: Clock;
  readonly exit: ExitState;
  readonly gateway: Pick<GatewaySupervision, "pause"> & {
    readonly cleanup: Pick<GatewayProcessCleanup, "confirmStoppedGatewayProcessScopes">;
    readonly lateReadiness: Pick<LateReadiness, "gatewayLateReadyObservation">;
    readonly stop: Pick<
      GatewayStop,
      "allowGracefulShutdownWhileQuitting" | "liveLifecycleOwnedGatewayProcesses"
    >;
  };
  readonly startupLog: DesktopLog;
  readonly writers: DesktopWriterAdmission;
  setAppExitPhase(next: DesktopExitPhase, reason: string): void;
  /** Back to "running", unless Windows ends the session. */
  callOffExit(reason: string, hasRaisedQuitting: boolean): void;
  /** Tray and menu don't follow a change of the exit by themselves. */
  createWindowsTray(): void;
  createApplicationMenu(): void;
  hasMainWindow(): boolean;
  openOrResumeDesktopApp(): Promise<void>;
}

/** Begins to hold the application still; both texts are for the log. */
export type HoldForUpdate = (operation: string, reason: string) => UpdateHold;

/**
 * Holds the application still so that an installer can take over: no writer, no account at work, no gateway. If no installer
 * takes over, everything comes back: first call `release`, then tell the user, and call `end` last.
 */
export class UpdateHold {
  readonly #deps: UpdateHoldDeps;
  readonly #operation: string;
  readonly #startedAt: number;
  readonly #lateReadiness: LateReadinessObservation | null;
  #writers: CloseToken | null = null;
  #accounts: AccountMaintenancePause | null = null;
  #gateway: GatewayPause | null = null;

  constructor(deps: UpdateHoldDeps, operation: string, reason: string) {
    this.#deps = deps;
    this.#operation = operation;
    this.#startedAt = deps.clock.monotonic();
    this.#report("update_started");
    // The change of the phase, below, ends this watch.
    const { gatewayLateReadyObservation } = deps.gateway.lateReadiness;
    this.#lateReadiness = gatewayLateReadyObservation?.isCurrent() ? gatewayLateReadyObservation : null;
    deps.exit.updateApplying = true;
    deps.setAppExitPhase("deferred", reason);
    deps.createApplicationMenu();
  }

  /** Whether another operation needs the application for itself. */
  get isSuperseded(): boolean {
    const { writers } = this.#deps;
    return this.#writers ? writers.hasOtherOwner(this.#writers) : writers.closed;
  }

  /** Nothing new begins; what runs comes to its end. */
  closeWriters(label: string): void {
    this.#writers = this.#deps.writers.close(label);
    this.#accounts = this.#deps.accounts.pauseForMaintenance();
    this.#report("writers_admission_closed");
  }

  /** Completes when all writers have ended. */
  async waitForWriters(accountsSignal: AbortSignal, writersSignal?: AbortSignal): Promise<void> {
    await Promise.all([
      this.#deps.writers.waitForAtMost(0, writersSignal),
      this.#accounts?.wait(accountsSignal),
    ]);
    this.#report("writers_drained");
  }

  /** Answers whether all are gone. */
  async stopGateways(reason: string): Promise<boolean> {
    const { exit, gateway } = this.#deps;
    // An installer that begins now would be killed half-way.
    if (exit.systemSessionEnding) throw new Error("Windows is ending the session.");
    exit.isQuitting = true;
    this.#gateway = gateway.pause(reason);
    this.#deps.setAppExitPhase("draining", reason);
    // Windows would kill the gateway of an application that quits; this one waits for it.
    gateway.stop.allowGracefulShutdownWhileQuitting = true;
    try {
      await this.#gateway.stopOwnedGatewayAndWait();
    } catch {
      return false;
    } finally {
      gateway.stop.allowGracefulShutdownWhileQuitting = false;
    }
    // While an update is applied, nothing else ends the tasks that a stopped gateway has left.
    await gateway.cleanup.confirmStoppedGatewayProcessScopes();
    return true;
  }

  /** Whether an installer may begin. Ask this last: there must be no `await` between the answer and the installer. */
  get isStill(): boolean {
    const { exit, gateway, writers } = this.#deps;
    return (
      this.#writers !== null &&
      !this.isSuperseded &&
      !exit.systemSessionEnding &&
      writers.activeCount === 0 &&
      gateway.stop.liveLifecycleOwnedGatewayProcesses().length === 0
    );
  }

  /** From now on the installer owns the exit. */
  commit(reason: string): void {
    this.#report("installer_handoff");
    this.#deps.exit.updateInstallHandoffReady = true;
    this.#deps.setAppExitPhase("committed", reason);
  }

  /** Gives back what this one took, and nothing else. */
  release(): void {
    const { exit, writers } = this.#deps;
    this.#accounts?.resume();
    if (this.#writers) writers.reopen(this.#writers);
    // This comes before the change of the phase, with which the gateway may come back.
    exit.updateApplying = false;
    exit.updateInstallHandoffReady = false;
    this.#deps.callOffExit("update handoff did not commit", this.#gateway !== null);
    this.#deps.createWindowsTray();
    this.#deps.createApplicationMenu();
  }

  /** A quit was requested meanwhile. */
  get hasQuitWaiting(): boolean {
    return this.#deps.exit.quitRequestedDuringUpdateDrain;
  }

  end(): void {
    const { application, exit, gateway } = this.#deps;
    this.#report("update_recovered");
    if (!this.#gateway) {
      const current = gateway.lateReadiness.gatewayLateReadyObservation ?? this.#lateReadiness;
      current?.resumeIfCurrent();
    }
    if (exit.quitRequestedDuringUpdateDrain) {
      exit.quitRequestedDuringUpdateDrain = false;
      application.quit();
    } else if (!this.#deps.hasMainWindow()) {
      // The updater had closed it.
      void this.#deps.openOrResumeDesktopApp();
    }
    // Last, so that no gateway starts for an application that leaves.
    this.#gateway?.[Symbol.dispose]();
  }

  #report(event: string): void {
    const { clock, startupLog } = this.#deps;
    const operationElapsedMs = Math.max(0, clock.monotonic() - this.#startedAt);
    startupLog(event, { operation: this.#operation, operationElapsedMs });
  }
}
