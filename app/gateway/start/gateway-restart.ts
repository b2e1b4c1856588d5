import type { ChildProcess } from "node:child_process";
import type { BootStatus } from "../../core/boot-status.ts";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { ExitState } from "../../core/exit-state.ts";
import { messageOf } from "../../core/message-of.ts";
import type { OpenAuthority, OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import type { GatewayState } from "../gateway-state.ts";

const GATEWAY_UNEXPECTED_EXIT_RESTART_DELAYS_MS = [1000, 2000, 4000] as const;

/** The request under which a child became ready. Only while it holds is the child's crash answered with a restart. */
export type GatewayReadyAuthority = OpenAuthority;

export interface GatewayRestartDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly exit: ExitState;
  readonly openFlow: OpenFlowAuthority;
  readonly writers: Pick<DesktopWriterAdmission, "closed">;
  readonly boot: Pick<BootStatus, "sendBootStatus">;
  readonly connection: GatewayConnection;
  ensureGatewayStarted(): Promise<GatewayState>;
  publishTerminalGatewayExitError(failure: unknown): void;
  /** A restart has brought the gateway back, and there was no new request to open the application meanwhile. */
  gatewayRestarted(): void;
  /** A restart will not happen, because an operation keeps the gateway away. It has to come back afterwards. */
  gatewayOwed(): void;
}

interface Series {
  readonly generation: number;
  readonly authority: GatewayReadyAuthority;
  attempt: number;
  cancelTimer: (() => void) | null;
}

/**
 * Restarts a gateway that was ready and then exited unexpectedly: at most three times, 1, 2 and 4 seconds after each
 * failure. A child that becomes ready ends the series, and so does every operation that takes over.
 */
export class GatewayRestart {
  readonly #deps: GatewayRestartDeps;
  readonly #readyChildren = new WeakMap<ChildProcess, GatewayReadyAuthority>();
  /** Moves whenever a series begins or ends: what was started for an older one is void. */
  #generation = 0;
  #series: Series | null = null;

  constructor(deps: GatewayRestartDeps) {
    this.#deps = deps;
  }

  /** Binds a start to the series that it belongs to. */
  get activeGeneration(): number | null {
    return this.#series?.generation ?? null;
  }

  /** How many restarts the current series has scheduled. */
  get attempt(): number {
    return this.#series?.attempt ?? 0;
  }

  markGatewayProcessReady(child: ChildProcess): void {
    const { connection, log, openFlow } = this.#deps;
    this.#readyChildren.set(child, openFlow.take());
    if (this.#series) {
      const { attempt } = this.#series;
      log("gateway_unexpected_exit_restart_ready", {
        attempt,
        pid: child.pid,
        port: connection.gatewayState.port,
      });
    }
    this.invalidateGatewayUnexpectedExitRestart();
  }

  /** Under which request the child became ready; asked once, when it has gone. */
  takeReadyAuthority(child: ChildProcess): GatewayReadyAuthority | null {
    const authority = this.#readyChildren.get(child) ?? null;
    this.#readyChildren.delete(child);
    return authority;
  }

  invalidateGatewayUnexpectedExitRestart(): void {
    this.#generation += 1;
    this.#series?.cancelTimer?.();
    this.#series = null;
  }

  /** The gateway comes back after the operation that cancels the restart, unless `mustComeBack` is false. */
  cancelGatewayUnexpectedExitRestart(reason: string, mustComeBack = true): void {
    const isActive = this.#series !== null;
    if (isActive)
      this.#deps.log("gateway_unexpected_exit_restart_cancelled", { attempt: this.attempt, reason });
    this.invalidateGatewayUnexpectedExitRestart();
    if (isActive && mustComeBack) this.#deps.gatewayOwed();
  }

  gatewayUnexpectedExitRestartAuthorityIsCurrent(generation: number): boolean {
    const { exit, writers } = this.#deps;
    return (
      this.#series?.generation === generation &&
      exit.isStaying &&
      !writers.closed &&
      this.#series.authority.isCurrent()
    );
  }

  /**
   * Answers whether the failure is dealt with: a restart is on its way, or the last one has failed and been published.
   * Otherwise the caller publishes it. A failure that is reported twice schedules one restart.
   */
  scheduleGatewayUnexpectedExitRestart(
    failure: unknown,
    startNewSeries: boolean,
    readyAuthority?: GatewayReadyAuthority | null,
  ): boolean {
    const { boot, clock, connection, log } = this.#deps;
    if (!this.#series) {
      if (!startNewSeries || !readyAuthority?.isCurrent()) return false;
      this.#generation += 1;
      this.#series = {
        generation: this.#generation,
        authority: readyAuthority,
        attempt: 0,
        cancelTimer: null,
      };
    }
    const series = this.#series;
    if (!this.gatewayUnexpectedExitRestartAuthorityIsCurrent(series.generation)) {
      this.cancelGatewayUnexpectedExitRestart("lifecycle authority changed");
      return false;
    }
    if (series.cancelTimer) return true;
    const delayMs = GATEWAY_UNEXPECTED_EXIT_RESTART_DELAYS_MS[series.attempt];
    if (delayMs === undefined) {
      log("gateway_unexpected_exit_restart_exhausted", {
        attempts: series.attempt,
        error: messageOf(failure),
      });
      this.invalidateGatewayUnexpectedExitRestart();
      this.#deps.publishTerminalGatewayExitError(failure);
      return true;
    }
    series.attempt += 1;
    boot.sendBootStatus("gateway-start");
    connection.transitionGatewayConnection({ status: "starting", error: null });
    const { attempt } = series;
    log("gateway_unexpected_exit_restart_scheduled", { attempt, delayMs, error: messageOf(failure) });
    series.cancelTimer = clock.after(delayMs, () => void this.#restart(series));
    return true;
  }

  async #restart(series: Series): Promise<void> {
    const { log } = this.#deps;
    series.cancelTimer = null;
    const isCurrent = () => this.gatewayUnexpectedExitRestartAuthorityIsCurrent(series.generation);
    if (!isCurrent()) {
      this.cancelGatewayUnexpectedExitRestart("lifecycle authority changed before restart");
      return;
    }
    log("gateway_unexpected_exit_restart_attempt", { attempt: series.attempt });
    try {
      const { status } = await this.#deps.ensureGatewayStarted();
      if (status !== "ready") return;
      // A start that took over a published gateway has marked no child ready.
      if (isCurrent()) this.invalidateGatewayUnexpectedExitRestart();
      if (series.authority.isCurrent()) this.#deps.gatewayRestarted();
    } catch (error) {
      // The operation that has ended the series drives the gateway from here.
      if (this.#series !== series) return;
      this.scheduleGatewayUnexpectedExitRestart(error, false);
    }
  }
}
