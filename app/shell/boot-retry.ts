/*
 * Stops the gateways that this application owns, waits for them to end and then opens the
 * application again. If a start is already under way, nothing is stopped and the call goes
 * straight to opening. If a process outlives the wait, the retry ends with an error on the boot
 * page and in the connection state. Opening is not awaited, so an ok answer means that it has
 * begun, not that the gateway is ready.
 */
import type { ChildProcess } from "node:child_process";
import type { BootActionResult } from "../core/boot-state.ts";
import type { BootStatus } from "../core/boot-status.ts";
import type { Clock } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import type { GatewayConnection } from "../gateway/gateway-connection.ts";
import { gatewayStillRunningError } from "../gateway/gateway-output.ts";

export interface BootRetryDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly boot: BootStatus;
  readonly connection: GatewayConnection;
  readonly gateway: {
    readonly gatewayStartPromise: Promise<unknown> | null;
    stopAndJoinAllLifecycleOwnedGateways(): Promise<boolean>;
    liveLifecycleOwnedGatewayProcesses(): readonly ChildProcess[];
  };
  forgetSecretStorageChoice(): void;
  openOrResumeDesktopApp(): Promise<void>;
}

/**
 * Replaces the gateway by a new one. None is started while an older one lives: both would want the same profile. Answers
 * the bridge operation of the same name.
 */
export async function retryStartup(deps: BootRetryDeps): Promise<BootActionResult> {
  const { boot, clock, connection, gateway, log } = deps;
  deps.forgetSecretStorageChoice();
  if (gateway.gatewayStartPromise) {
    boot.clearError();
    void deps.openOrResumeDesktopApp();
    return { ok: true };
  }
  // Monotonic time is unaffected by changes to the system clock. From 1000.2 to 3500.9, the log
  // gets 2501.
  const startedAt = clock.monotonic();
  const operationElapsedMs = () => Math.round(clock.monotonic() - startedAt);
  log("runtime_restart_started");
  const exited = await gateway.stopAndJoinAllLifecycleOwnedGateways();
  log("runtime_restart_child_exited", { exited, operationElapsedMs: operationElapsedMs() });
  if (!exited) {
    const failure = gatewayStillRunningError();
    const error = failure.message;
    const pids = gateway.liveLifecycleOwnedGatewayProcesses().map(({ pid }) => pid);
    log("gateway_restart_wait_timeout", { pids });
    boot.sendBootError(failure);
    connection.transitionGatewayConnection({ status: "error", error });
    return { ok: false, error };
  }
  // Comes after the old processes have ended and before opening, which could otherwise find the
  // state of a gateway that is gone.
  connection.clearReusableGatewayState();
  boot.clearError();
  log("runtime_restart_starting", { operationElapsedMs: operationElapsedMs() });
  void deps.openOrResumeDesktopApp();
  return { ok: true };
}
