import type { MonitoredFetch } from "../telemetry/monitored-fetch.ts";

/** What the supervision reports of its starts and of the gateway's crashes. A report never fails and decides nothing. */
export interface GatewayTelemetry {
  /** The attempt of the running start; the three calls below mean this one. */
  gatewayStartTelemetryAttempt: object | null;
  createGatewayStartTelemetryAttempt(): object;
  beginGatewayStartTelemetry(
    mode: "spawned" | "reused" | "external",
    stage: "spawn" | "health" | "ownership",
  ): void;
  advanceGatewayStartTelemetry(
    stage: "spawn" | "health" | "ownership",
    hint?: "runtime_unavailable" | "health_timeout" | "spawn_failed",
  ): void;
  finishGatewayStartTelemetry(attempt: object, failure?: unknown): void;
  recordCrash(crash: {
    readonly component: "gateway";
    readonly errorCode: "gateway_unexpected_exit";
    readonly reason: "abnormal_exit";
  }): void;
  /** For requests whose duration counts in the reliability record. */
  readonly desktopMonitoredFetch: MonitoredFetch;
  finishAppStartSuccess(): void;
}
