import type { ChildProcess } from "node:child_process";
import type { BootActionResult } from "../../core/boot-state.ts";
import type { BootStatus } from "../../core/boot-status.ts";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { GatewayConnection } from "../../gateway/gateway-connection.ts";
import { gatewayStillRunningError } from "../../gateway/start/gateway-output.ts";

export interface BootRetryDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly boot: BootStatus;
  readonly connection: GatewayConnection;
  readonly gateway: {
    readonly gatewayStartPromise: Promise<unknown> | null;
    stopAndJoinAllLifecycleOwnedGateways(): Promise<boolean>;
    liveLifecycleOwnedGatewayProcesses(): readonly ChildProcess[];
    endOverdueOrphan(): Promise<void>;
    /** The gateway has to come back. */
    owe(): void;
    /** Brings it back as soon as nothing keeps it away any more. */
    settle(): void;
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
  // A start that has no gateway process yet is only joined. A gateway that hangs at its start is replaced below.
  if (gateway.gatewayStartPromise && gateway.liveLifecycleOwnedGatewayProcesses().length === 0) {
    boot.clearError();
    void deps.openOrResumeDesktopApp();
    return { ok: true };
  }
  const startedAt = clock.monotonic();
  const operationElapsedMs = () => Math.round(clock.monotonic() - startedAt);
  log("runtime_restart_started");
  const stopping = gateway.stopAndJoinAllLifecycleOwnedGateways();
  // The old gateway is being stopped. From here on the user waits for the new one, maybe for long.
  boot.sendBootStatus("profile");
  connection.transitionGatewayConnection({ status: "starting", error: null });
  const exited = await stopping;
  log("runtime_restart_child_exited", { exited, operationElapsedMs: operationElapsedMs() });
  // When no process survives, only the clean-up after it is not confirmed. The start below asks for that once more, and tells of
  // a failure.
  const survivors = gateway.liveLifecycleOwnedGatewayProcesses();
  if (!exited && survivors.length > 0) {
    const failure = gatewayStillRunningError();
    const error = failure.message;
    log("gateway_restart_wait_timeout", { pids: survivors.map(({ pid }) => pid) });
    boot.sendBootError(failure);
    connection.transitionGatewayConnection({ status: "error", error });
    gateway.owe();
    gateway.settle();
    return { ok: false, error };
  }
  await gateway.endOverdueOrphan();
  connection.clearReusableGatewayState();
  boot.clearError();
  log("runtime_restart_starting", { operationElapsedMs: operationElapsedMs() });
  void deps.openOrResumeDesktopApp();
  return { ok: true };
}
