import type { ChildProcess } from "node:child_process";
import type { Authority } from "../../core/authority.ts";
import type { BootStatus } from "../../core/boot-status.ts";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import { waitForGatewayReadiness } from "../gateway-lifecycle.ts";
import type { GatewayTelemetry } from "../gateway-telemetry.ts";
import { type BootResumeAuthorityDeps, currentBootResumeAuthority } from "./boot-resume-authority.ts";
import type { GatewayProbes } from "./gateway-probes.ts";
import type { GatewayReadinessGate } from "./gateway-readiness.ts";

export const GATEWAY_LATE_READY_OBSERVATION_MS = 600_000;
const LATE_PAUSE_MS = 2000;

export interface LateReadinessDeps extends BootResumeAuthorityDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly boot: Pick<BootStatus, "sendBootStatus" | "clearError">;
  readonly connection: GatewayConnection;
  readonly probes: Pick<GatewayProbes, "ownReadinessCheck">;
  readonly readiness: Pick<GatewayReadinessGate, "verifyOwnedGatewayLaunch" | "publishResumedOwnedGateway">;
  readonly telemetry: Pick<GatewayTelemetry, "finishAppStartSuccess">;
  /** Does nothing when the main window shows the Control UI already. */
  loadDesktopRendererIntoCurrentWindow(): Promise<void>;
}

export interface LateReadinessObservation extends Authority {
  /** Goes on after a held or interrupted watch, within the time of the first one. */
  resumeIfCurrent(): void;
}

/**
 * The user has waited long enough, but the gateway may still finish necessary work on the profile: this watches the
 * living child for up to ten minutes, and adopts it when it is ready and proven. It never restarts or ends it.
 */
export class LateReadiness {
  readonly #deps: LateReadinessDeps;
  gatewayLateReadyObservation: LateReadinessObservation | null = null;

  constructor(deps: LateReadinessDeps) {
    this.#deps = deps;
  }

  /** Ends the watch. Called by every operation that stops the gateway, or opens the application anew. */
  dropLateReadiness(): void {
    this.gatewayLateReadyObservation = null;
  }

  observeLateOwnedGatewayReadiness(
    deadline = this.#deps.clock.monotonic() + GATEWAY_LATE_READY_OBSERVATION_MS,
  ): void {
    const { children, clock, connection, exit } = this.#deps;
    const { gatewayState } = connection;
    if (this.gatewayLateReadyObservation?.isCurrent() || clock.monotonic() >= deadline) return;
    const authority = currentBootResumeAuthority(this.#deps);
    const launch = authority && children.ownershipContexts.get(authority.child);
    if (!authority || !launch || !gatewayState.url || gatewayState.status === "ready") return;

    const { url, port } = gatewayState;
    const instanceId = connection.gatewayConnectionInstanceId;
    const holds = () =>
      authority.isCurrent() &&
      gatewayState.status !== "ready" &&
      gatewayState.url === url &&
      gatewayState.port === port &&
      connection.gatewayConnectionInstanceId === instanceId &&
      children.ownershipContexts.get(authority.child) === launch;
    const observation: LateReadinessObservation = {
      isCurrent: () => this.gatewayLateReadyObservation === observation && holds(),
      resumeIfCurrent: () => {
        const stored = this.gatewayLateReadyObservation;
        if (stored && stored !== observation) return;
        this.gatewayLateReadyObservation = null;
        if (holds()) this.observeLateOwnedGatewayReadiness(deadline);
      },
    };
    this.gatewayLateReadyObservation = observation;
    if (holds()) {
      void this.#watch(observation, authority.child, url, deadline);
      return;
    }
    // While an update is prepared, the watch waits without asking: the preparation may fail, and resumes it then.
    const isHeld = exit.updateApplying && exit.phase === "deferred" && !exit.isQuitting;
    if (!isHeld) this.gatewayLateReadyObservation = null;
  }

  async #watch(
    observation: LateReadinessObservation,
    child: ChildProcess,
    url: string,
    deadline: number,
  ): Promise<void> {
    const { clock, log, probes, readiness } = this.#deps;
    const { isCurrent } = observation;
    try {
      const result = await waitForGatewayReadiness({
        primaryTimeoutMs: deadline - clock.monotonic(),
        lateGraceMs: 0,
        pollIntervalMs: LATE_PAUSE_MS,
        exitMessage: () => (isCurrent() ? null : "superseded"),
        probe: async (remainingMs) =>
          (await probes.ownReadinessCheck(url, remainingMs)) &&
          isCurrent() &&
          (await readiness.verifyOwnedGatewayLaunch(child)),
        clock,
      });
      if (result.status === "ready" && isCurrent()) await this.#adopt(observation, child);
    } catch (error) {
      if (isCurrent()) {
        log("gateway_late_readiness_failed", {
          error: messageOf(error),
        });
      }
    } finally {
      if (this.gatewayLateReadyObservation === observation) this.gatewayLateReadyObservation = null;
    }
  }

  async #adopt(observation: LateReadinessObservation, child: ChildProcess): Promise<void> {
    const { boot, readiness, telemetry } = this.#deps;
    // A Resume may have put the boot page back.
    await this.#deps.loadDesktopRendererIntoCurrentWindow();
    if (!observation.isCurrent()) return;
    boot.clearError();
    readiness.publishResumedOwnedGateway(child);
    boot.sendBootStatus("ready");
    telemetry.finishAppStartSuccess();
  }
}
