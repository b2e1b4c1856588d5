/*
 * Connects the desktop to a gateway at a given address without spawning a process. The connection
 * is announced as starting, one readiness probe is awaited, and its answer ends the start as ready
 * or as an error. The authority is checked before the first change to the connection and again
 * after the probe, so a superseded start throws instead of publishing an outcome.
 */
import { randomUUID } from "node:crypto";
import type { GatewayState } from "../gateway-state.ts";
import type { GatewaySpawnDeps } from "./gateway-spawn.ts";
import { type GatewayStartAuthority, GatewayStartSupersededError } from "./start-authority.ts";

/** Adopts the gateway that the operator named: it is asked once whether it is ready, never owned and never stopped. */
export async function adoptExternalGateway(
  deps: Pick<
    GatewaySpawnDeps,
    "boot" | "connection" | "probes" | "profiles" | "stages" | "startupLog" | "telemetry"
  >,
  address: string,
  authority: GatewayStartAuthority,
): Promise<GatewayState> {
  const { boot, connection, probes, profiles, stages, startupLog, telemetry } = deps;
  const operation = "external";
  telemetry.beginGatewayStartTelemetry("external", "health");
  stages.observe("gateway-spawn", { operation, spawned: false });
  if (!authority.isCurrent()) {
    throw new GatewayStartSupersededError(
      "Desktop startup was superseded before Gateway override validation.",
    );
  }
  boot.sendBootStatus("gateway-health");
  const url = address.replace(/\/$/, "");
  const port = Number(new URL(url).port);
  connection.gatewayProfileKey = profiles.activeKey;
  startupLog("gateway_starting", { operation, port });
  const instanceId = randomUUID();
  connection.transitionGatewayConnection({
    url,
    port,
    owned: false,
    status: "starting",
    error: null,
    instanceId,
  });
  const isReady = await probes.readinessCheck(url);
  // A newer start may have taken over during the probe. Leaving before either outcome is published
  // keeps this one from overwriting the newer connection state.
  if (!authority.isCurrent()) {
    throw new GatewayStartSupersededError(
      "Desktop startup was superseded during Gateway override validation.",
    );
  }
  // The failure goes two ways: the connection state shows it, and the throw ends the start for the
  // caller.
  if (!isReady) {
    telemetry.advanceGatewayStartTelemetry("health", "health_timeout");
    connection.transitionGatewayConnection({
      status: "error",
      error: `Configured gateway is not ready: ${url}`,
    });
    throw new Error(`Configured gateway is not healthy: ${url}`);
  }
  stages.observe("core-ready", { operation });
  stages.observe("ownership", { operation, verified: false });
  stages.observe("legacy-ready", { operation, source: "descriptor" });
  startupLog("gateway_ready", { operation, port });
  connection.transitionGatewayConnection({ status: "ready", error: null });
  return connection.gatewayState;
}
