import type { BootStatus } from "../../core/boot-status.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import type { GatewayState } from "../gateway-state.ts";
import type { GatewayTelemetry } from "../gateway-telemetry.ts";
import { isGatewayPortLost } from "./gateway-output.ts";
import type { GatewayRestart } from "./gateway-restart.ts";
import type { GatewayLaunchInputs } from "./launch-inputs.ts";
import {
  type GatewayStartAuthority,
  GatewayStartCancelledError,
  GatewayStartSupersededError,
} from "./start-authority.ts";

export interface GatewayStartDeps {
  readonly log: DesktopLog;
  readonly openFlow: OpenFlowAuthority;
  readonly writers: Pick<DesktopWriterAdmission, "closed">;
  readonly boot: Pick<BootStatus, "sendBootStatus">;
  readonly connection: GatewayConnection;
  readonly inputs: Pick<GatewayLaunchInputs, "hasExplicitGatewayPort" | "gatewayPorts" | "gatewayPortCursor">;
  readonly restart: Pick<GatewayRestart, "activeGeneration">;
  readonly telemetry: GatewayTelemetry;
  startGateway(authority: GatewayStartAuthority): Promise<GatewayState>;
  /** A start has failed because another operation kept it from the profile, or an exit began. The gateway has to come back. */
  gatewayOwed(openFlowRevision: number): void;
}

interface RunningStart {
  readonly authority: GatewayStartAuthority;
  readonly result: Promise<GatewayState>;
}

/**
 * The one way to start a gateway. All who ask under the same authority share one start; a start that is out of date ends
 * by itself, and the next one begins only then.
 */
export class GatewayStart {
  readonly #deps: GatewayStartDeps;
  #running: RunningStart | null = null;

  constructor(deps: GatewayStartDeps) {
    this.#deps = deps;
  }

  /** The running start, or null. A start that is out of date doesn't count. */
  get gatewayStartPromise(): Promise<GatewayState> | null {
    return this.#running?.authority.isCurrent() ? this.#running.result : null;
  }

  /** Whether a start runs for the current open request, also when an exit holds it up, which may be called off. */
  get isUnderWay(): boolean {
    return this.#running?.authority.revision === this.#deps.openFlow.revision;
  }

  ensureGatewayStarted(): Promise<GatewayState> {
    const previous = this.#running;
    if (previous?.authority.isCurrent()) return previous.result;
    this.#deps.boot.sendBootStatus("profile");
    this.#deps.connection.transitionGatewayConnection({ status: "starting", error: null });
    const { openFlow, restart } = this.#deps;
    const open = openFlow.take();
    const generation = restart.activeGeneration;
    const isSameSeries = () => generation === null || restart.activeGeneration === generation;
    const authority = { ...open, isCurrent: () => open.isCurrent() && isSameSeries() };
    const running = { authority, result: this.#run(authority, previous) };
    this.#running = running;
    const settle = (failure?: unknown) => {
      if (this.#running !== running) return;
      this.#running = null;
      // While an operation has the profile to itself, a start fails with all kinds of errors.
      const isKeptAway = failure instanceof GatewayStartCancelledError || this.#deps.writers.closed;
      const isPrevented = isKeptAway || !open.isCurrent();
      if (failure && isPrevented) this.#deps.gatewayOwed(open.revision);
    };
    running.result.then(() => settle(), settle);
    return running.result;
  }

  async #run(authority: GatewayStartAuthority, previous: RunningStart | null): Promise<GatewayState> {
    await previous?.result.catch(() => {});
    if (!authority.isCurrent()) throw new GatewayStartSupersededError();
    return this.startGatewayWithPortRecovery(authority);
  }

  /** Tries the ports of the ring one after another while each is lost to another process. */
  async startGatewayWithPortRecovery(authority: GatewayStartAuthority): Promise<GatewayState> {
    const { inputs, log, telemetry } = this.#deps;
    const attempt = telemetry.createGatewayStartTelemetryAttempt();
    telemetry.gatewayStartTelemetryAttempt = attempt;
    const isFixed = inputs.hasExplicitGatewayPort();
    // The lowest free port each time: the Control UI then keeps its origin, and with it what it has stored.
    const { first, last } = inputs.gatewayPorts;
    if (!isFixed) inputs.gatewayPortCursor = first;
    const attempts = isFixed ? 1 : last - first + 1;
    try {
      for (let number = 1; ; number += 1) {
        try {
          const state = await this.#deps.startGateway(authority);
          telemetry.finishGatewayStartTelemetry(attempt);
          return state;
        } catch (error) {
          const isPortLost = !isFixed && isGatewayPortLost(error);
          if (isPortLost) log("gateway_port_retry", { attempt: number });
          if (isPortLost && number < attempts) continue;
          telemetry.finishGatewayStartTelemetry(attempt, error);
          throw error;
        }
      }
    } finally {
      if (telemetry.gatewayStartTelemetryAttempt === attempt) telemetry.gatewayStartTelemetryAttempt = null;
    }
  }
}
