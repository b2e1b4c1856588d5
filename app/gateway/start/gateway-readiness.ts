import type { ChildProcess } from "node:child_process";
import type { Authority } from "../../core/authority.ts";
import type { BootStatus } from "../../core/boot-status.ts";
import { type Clock, sleep } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import type { StartupStages } from "../../core/startup-stages.ts";
import { type GatewayChildren, hasGatewayProcessExited } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import {
  DESKTOP_GATEWAY_STARTUP_TIMEOUT_MS,
  GatewayReadinessTimeoutError,
  waitForGatewayReadiness,
} from "../gateway-lifecycle.ts";
import type { GatewayState } from "../gateway-state.ts";
import type { GatewayTelemetry } from "../gateway-telemetry.ts";
import {
  loadLaunchedGatewayRecord,
  verifyDesktopGatewayLaunchOwnershipDetailed,
  verifyDesktopGatewayOwnership,
} from "../ownership/desktop-gateway-ownership.ts";
import type { GatewayStop } from "../stop/gateway-stop.ts";
import { gatewayStillRunningError } from "./gateway-output.ts";
import type { GatewayProbes } from "./gateway-probes.ts";
import { GatewayStartSupersededError } from "./start-authority.ts";

const PRIMARY_READINESS_MS = 45_000;
const READINESS_PAUSE_MS = 500;
const RECORD_POLL_MS = 20;
const CHALLENGE_TIMEOUT_MS = 1500;
const DISCARD_EXIT_TIMEOUT_MS = 10_000;

export interface GatewayReadinessDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly startupLog: DesktopLog;
  readonly stages: StartupStages;
  readonly boot: Pick<BootStatus, "sendBootStatus">;
  readonly profiles: Pick<DesktopProfiles, "activeKey">;
  readonly children: GatewayChildren;
  readonly connection: GatewayConnection;
  readonly probes: Pick<GatewayProbes, "ownReadinessCheck" | "readinessCheck">;
  readonly stop: Pick<
    GatewayStop,
    "trackStoppingGatewayProcess" | "hardTerminateGatewayProcess" | "waitForGatewayProcessExit"
  >;
  readonly telemetry: GatewayTelemetry;
  markGatewayProcessReady(child: ChildProcess): void;
}

/**
 * Decides when a gateway may be published. A port that answers is not enough: another program may have taken it first. So an
 * owned child is proven before every probe and again before it is published.
 */
export class GatewayReadinessGate {
  readonly #deps: GatewayReadinessDeps;

  constructor(deps: GatewayReadinessDeps) {
    this.#deps = deps;
  }

  /** Completes when the gateway is ready. Fails with what `ended` answers, or with `GatewayReadinessTimeoutError`. */
  async waitForGateway(
    url: string,
    ended: () => Error | null,
    prove?: (remainingMs: number) => Promise<boolean>,
  ): Promise<void> {
    const { clock, connection, log, probes, startupLog } = this.#deps;
    const startedAt = clock.wall();
    const result = await waitForGatewayReadiness({
      primaryTimeoutMs: PRIMARY_READINESS_MS,
      lateGraceMs: DESKTOP_GATEWAY_STARTUP_TIMEOUT_MS - PRIMARY_READINESS_MS,
      pollIntervalMs: READINESS_PAUSE_MS,
      probe: async (remainingMs) =>
        (!prove || (await prove(remainingMs))) && (await probes.ownReadinessCheck(url, remainingMs)),
      exitMessage: () => ended()?.message,
      clock,
    });
    if (result.status === "exited") throw ended() ?? new Error(result.message);
    if (result.status === "timeout") throw new GatewayReadinessTimeoutError(url);
    const { port } = connection.gatewayState;
    const durationMs = Math.max(0, clock.wall() - startedAt);
    startupLog("gateway_health_ready", { port, late: result.late, durationMs });
    if (result.late) log("gateway_health_ready_after_primary_deadline", { port });
  }

  /** The same for an owned child, which has to prove itself before every probe. */
  waitForOwnedGateway(child: ChildProcess, url: string, ended: () => Error | null): Promise<void> {
    return this.waitForGateway(url, ended, async (remainingMs) => {
      await this.#awaitRecord(child, Math.min(remainingMs, READINESS_PAUSE_MS), ended);
      return this.verifyOwnedGatewayLaunch(child, { timeoutMs: remainingMs, silent: true });
    });
  }

  /**
   * The gateway writes its record when it listens. Looking for it is cheap. A proof that comes too early would cost a long pause.
   */
  async #awaitRecord(child: ChildProcess, timeoutMs: number, ended: () => Error | null): Promise<void> {
    const { children, clock } = this.#deps;
    const deadline = clock.monotonic() + timeoutMs;
    const launch = children.ownershipContexts.get(child);
    while (!ended() && clock.monotonic() < deadline && !(await loadLaunchedGatewayRecord(launch))) {
      await sleep(clock, RECORD_POLL_MS);
    }
  }

  /** Proves that the listener is the one that this launch of the child started. */
  async verifyOwnedGatewayLaunch(
    child: ChildProcess,
    options: { readonly timeoutMs?: number; readonly silent?: boolean } = {},
  ): Promise<boolean> {
    const { children, log } = this.#deps;
    const launch = children.ownershipContexts.get(child);
    const detail = { phase: "launch", pid: child.pid };
    if (!launch) {
      const missing = { stage: "launch", reason: "launch_context_missing", elapsedMs: 0 };
      if (!options.silent) log("gateway_ownership_not_verified", { ...detail, ...missing });
      return false;
    }
    const { nonce: instanceNonce, ownershipDir, profileFingerprint, port } = launch;
    const { timeoutMs } = options;
    const diagnostic = await verifyDesktopGatewayLaunchOwnershipDetailed(
      ownershipDir,
      { instanceNonce, profileFingerprint, port },
      timeoutMs === undefined
        ? undefined
        : (record) =>
            verifyDesktopGatewayOwnership(
              record,
              Math.min(CHALLENGE_TIMEOUT_MS, Math.max(1, Math.floor(timeoutMs))),
            ),
    );
    if (!diagnostic.ok && !options.silent) {
      log("gateway_ownership_not_verified", { ...detail, port, ...diagnostic });
    }
    return diagnostic.ok;
  }

  /**
   * Ends a child whose listener failed the proof, by signals to its own handle only. False when the child was not current
   * any more.
   */
  async discardUnverifiedOwnedGatewayChild(child: ChildProcess): Promise<boolean> {
    const { children, connection, stop } = this.#deps;
    if (children.current !== child) return false;
    stop.trackStoppingGatewayProcess(child, "ownership_verification_failed");
    children.current = null;
    connection.transitionGatewayConnection({ status: "stopped", error: null });
    stop.hardTerminateGatewayProcess(child);
    if (await stop.waitForGatewayProcessExit(child, DISCARD_EXIT_TIMEOUT_MS)) return true;
    // It becomes the current child again, so that a later start can wait for it.
    children.current ??= child;
    throw gatewayStillRunningError();
  }

  /** Takes a published external gateway over again. A child of this process has to pass the resume instead. */
  async reuseHealthyGatewayState(authority: Authority): Promise<GatewayState | null> {
    const { boot, connection, probes, profiles, stages, startupLog, telemetry } = this.#deps;
    const { gatewayState } = connection;
    const { url } = gatewayState;
    const isExternal = () => !gatewayState.owned && url !== "" && gatewayState.url === url;
    const isPublished =
      gatewayState.status === "ready" && connection.gatewayProfileKey === profiles.activeKey;
    if (!isExternal() || !isPublished) return null;
    telemetry.beginGatewayStartTelemetry("reused", "health");
    const isReady = await probes.readinessCheck(url);
    // A start that was still running may have published its own child meanwhile.
    if (!isReady || !authority.isCurrent() || !isExternal()) return null;
    const operation = "reused";
    startupLog("gateway_ready", { operation });
    stages.observe("core-ready", { operation });
    stages.observe("ownership", { operation, verified: false, boundary: "external-gateway" });
    stages.observe("legacy-ready", { operation, source: "descriptor" });
    boot.sendBootStatus("control");
    connection.transitionGatewayConnection({ status: "ready", error: null });
    return gatewayState;
  }

  /**
   * Waits for the child that lives already, and proves it again before it is published. Null when there is none, or when
   * it had to be discarded.
   */
  async resumeOwnedGatewayStartup(authority: Authority): Promise<GatewayState | null> {
    const { boot, children, connection, profiles, stages, startupLog, telemetry } = this.#deps;
    const { gatewayState } = connection;
    if (!authority.isCurrent()) {
      throw new GatewayStartSupersededError("Desktop startup was superseded by a newer lifecycle operation.");
    }
    const child = children.current;
    const isResumable =
      gatewayState.owned && gatewayState.url !== "" && connection.gatewayProfileKey === profiles.activeKey;
    if (!child || !isResumable || hasGatewayProcessExited(child)) return null;
    telemetry.beginGatewayStartTelemetry("spawned", "health");
    const exited = () => new Error(gatewayState.error || "gateway exited before becoming healthy");
    const ended = () => {
      if (!authority.isCurrent()) return new GatewayStartSupersededError();
      // A child stays current until its end is judged, also when it was asked to shut down and has refused.
      if (children.current === child) return null;
      if (children.diagnostics.get(child)?.stopReason) return new GatewayStartSupersededError();
      return children.failures.get(child) ?? exited();
    };
    const assertSameChild = (message: string) => {
      const failure = ended();
      if (failure) throw failure;
      if (hasGatewayProcessExited(child)) throw exited();
      if (connection.gatewayProfileKey !== profiles.activeKey) throw new Error(message);
    };

    connection.transitionGatewayConnection({ status: "starting", error: null });
    startupLog("gateway_starting", { operation: "resume" });
    boot.sendBootStatus("gateway-health");
    telemetry.advanceGatewayStartTelemetry("health");
    await this.waitForOwnedGateway(child, gatewayState.url, ended);
    const { pid } = child;
    stages.observe("core-ready", { operation: "resume", pid });
    if (!authority.isCurrent()) {
      throw new GatewayStartSupersededError("Desktop startup was superseded during health verification.");
    }
    assertSameChild("Desktop gateway changed while startup resumed.");
    telemetry.advanceGatewayStartTelemetry("ownership");
    if (!(await this.verifyOwnedGatewayLaunch(child))) {
      const failure = ended();
      if (failure instanceof GatewayStartSupersededError) throw failure;
      if (await this.discardUnverifiedOwnedGatewayChild(child)) return null;
      throw new Error("Desktop gateway changed during ownership verification.");
    }
    stages.observe("ownership", { operation: "resume", pid, verified: true });
    assertSameChild("Desktop gateway changed during ownership verification.");
    return this.publishResumedOwnedGateway(child);
  }

  publishResumedOwnedGateway(child: ChildProcess): GatewayState {
    const { boot, connection, stages, startupLog } = this.#deps;
    startupLog("gateway_ready", { operation: "resume", pid: child.pid });
    this.#deps.markGatewayProcessReady(child);
    stages.observe("legacy-ready", { operation: "resume", source: "descriptor" });
    boot.sendBootStatus("control");
    connection.transitionGatewayConnection({ status: "ready", error: null });
    return connection.gatewayState;
  }
}
