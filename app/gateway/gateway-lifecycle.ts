import type { ChildProcess } from "node:child_process";
import { type Clock, inTime, sleep, systemClock } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import { DesktopStartupError } from "../core/startup-error.ts";

/*
 * The pieces of gateway supervision that keep no state of the application: callers decide what is probed, stopped or
 * killed, and these decide only the order, the deadlines and the results.
 */

/** The whole time that a fresh launch gets to become ready. */
export const DESKTOP_GATEWAY_STARTUP_TIMEOUT_MS = 120_000;

/** The gateway may still become ready: the caller goes on watching it instead of failing for good. */
export class GatewayReadinessTimeoutError extends DesktopStartupError {
  override readonly name = "GatewayReadinessTimeoutError";

  constructor(gatewayUrl: string) {
    super("gateway_not_ready", `Gateway did not become ready at ${gatewayUrl}`);
  }
}

/** Runs a report, and ignores its failure: that must not change what the report is about. */
export function quietly(report: () => void): void {
  try {
    report();
  } catch {
    // See above.
  }
}

export interface GatewayProcessLifecycleOptions {
  readonly instanceId: string;
  readonly supervisorPid: number;
  readonly platform: NodeJS.Platform;
  /** 0 outside a series of restarts. */
  readonly restartAttempt: number;
  readonly report: DesktopLog;
  readonly clock?: Clock;
}

export type GatewayStopReason =
  "desktop_stop" | "desktop_quit" | "desktop_update" | "shutdown_endpoint" | "ownership_verification_failed";

/** Reports the life of one child, and why it ended: on request, or by itself. */
export class GatewayProcessLifecycleObserver {
  readonly #child: ChildProcess;
  readonly #options: GatewayProcessLifecycleOptions;
  readonly #clock: Clock;
  readonly startedAt: number;
  stopReason: string | null = null;
  requestedSignal: string | null = null;
  exitAt: number | null = null;
  errorObserved = false;

  constructor(child: ChildProcess, options: GatewayProcessLifecycleOptions) {
    this.#child = child;
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.startedAt = this.#clock.monotonic();
    child.once("spawn", () => this.#report("gateway_process_started"));
    child.on("error", (error: NodeJS.ErrnoException) => {
      if (this.errorObserved) return;
      this.errorObserved = true;
      // The message can hold launch arguments and paths of the machine.
      this.#report("gateway_process_error_observed", { error_code: error.code ?? null });
    });
    child.once("exit", (code, signal) => {
      this.exitAt = this.#clock.monotonic();
      const windows_status_hex = options.platform === "win32" ? windowsStatusHex(code) : null;
      const outcome = this.#outcome(code, signal);
      this.#report("gateway_process_exit_observed", { code, signal, windows_status_hex, outcome });
    });
    child.once("close", () =>
      this.#report("gateway_process_stdio_closed", {
        exit_observed: this.exitAt !== null,
        exit_to_close_ms: this.exitAt === null ? null : Math.max(0, this.#clock.monotonic() - this.exitAt),
      }),
    );
  }

  /** Only the first reason counts. */
  requestStop(reason: GatewayStopReason): void {
    if (this.exitAt !== null || this.stopReason !== null) return;
    this.stopReason = reason;
    this.#report("gateway_process_stop_requested");
  }

  requestTermination(signal: "SIGTERM" | "SIGKILL"): void {
    if (this.exitAt !== null || this.requestedSignal === signal) return;
    this.requestedSignal = signal;
    this.#report("gateway_process_termination_requested");
  }

  #outcome(code: number | null, signal: string | null): string {
    if (this.stopReason !== null) return "stop_requested";
    if (signal !== null) return "signal_observed";
    if (code === null) return "unknown_exit";
    return code === 0 ? "unrequested_clean_exit" : "nonzero_exit";
  }

  #report(event: string, detail: Parameters<DesktopLog>[1] = {}): void {
    const { instanceId, supervisorPid, platform, restartAttempt, report } = this.#options;
    quietly(() =>
      report(event, {
        process_instance_id: instanceId,
        supervisor_pid: supervisorPid,
        pid: this.#child.pid ?? null,
        platform,
        restart_attempt: restartAttempt,
        uptime_ms: Math.max(0, this.#clock.monotonic() - this.startedAt),
        stop_reason: this.stopReason,
        requested_signal: this.requestedSignal,
        ...detail,
      }),
    );
  }
}

/** Windows reports a status signed or unsigned; both read the same here. */
function windowsStatusHex(code: number | null): string | null {
  return code === null ? null : `0x${(code >>> 0).toString(16).padStart(8, "0")}`;
}

export function observeGatewayProcessLifecycle(
  child: ChildProcess,
  options: GatewayProcessLifecycleOptions,
): GatewayProcessLifecycleObserver {
  return new GatewayProcessLifecycleObserver(child, options);
}

export type GatewayReadiness =
  | { readonly status: "ready"; readonly late: boolean }
  | { readonly status: "timeout" }
  | { readonly status: "exited"; readonly message: string };

export interface GatewayReadinessOptions {
  readonly primaryTimeoutMs: number;
  readonly lateGraceMs: number;
  readonly pollIntervalMs: number;
  probe(remainingMs: number): Promise<boolean>;
  /** A text as soon as the child has gone. */
  exitMessage?(): string | null | undefined;
  readonly clock?: Clock;
}

/** Probes until the gateway is ready, its child has gone or the time is over. A dead child is never reported ready. */
export async function waitForGatewayReadiness(options: GatewayReadinessOptions): Promise<GatewayReadiness> {
  const clock = options.clock ?? systemClock;
  const primaryMs = Math.max(0, options.primaryTimeoutMs);
  const totalMs = primaryMs + Math.max(0, options.lateGraceMs);
  const startedAt = clock.monotonic();
  const elapsedMs = () => clock.monotonic() - startedAt;
  for (;;) {
    const before = options.exitMessage?.();
    if (before) return { status: "exited", message: before };
    const remainingMs = totalMs - elapsedMs();
    if (remainingMs <= 0) return { status: "timeout" };
    const answer = await inTime(clock, remainingMs, options.probe(remainingMs), () => null);
    const after = options.exitMessage?.();
    if (after) return { status: "exited", message: after };
    if (answer === null || elapsedMs() >= totalMs) return { status: "timeout" };
    if (answer) return { status: "ready", late: elapsedMs() >= primaryMs };
    await sleep(clock, Math.min(Math.max(1, options.pollIntervalMs), totalMs - elapsedMs()));
  }
}

export interface StopAndJoinOptions<P> {
  currentProcess(): P | null;
  stopCurrentProcess(child: P): void | Promise<void>;
  /** All our processes that still live. */
  liveProcesses(): readonly P[];
  waitForExit(child: P): Promise<boolean>;
  readonly maxRounds?: number;
  onStopRequested?(child: P): void;
  onChildExited?(child: P, exited: boolean): void;
  onComplete?(complete: boolean): void;
}

/**
 * Stops the current child and waits for the end of all that live. Then it looks again, because a flow that began earlier can
 * publish another child meanwhile. False when one still lives: the caller must not go on.
 */
export async function stopAndJoinLifecycleProcesses<P>(options: StopAndJoinOptions<P>): Promise<boolean> {
  const finish = (complete: boolean) => {
    quietly(() => options.onComplete?.(complete));
    return complete;
  };
  for (let round = 0; round < (options.maxRounds ?? 8); round += 1) {
    const current = options.currentProcess();
    if (current !== null) {
      quietly(() => options.onStopRequested?.(current));
      await options.stopCurrentProcess(current);
    }
    const children = [...new Set(options.liveProcesses())];
    if (children.length === 0) return finish(options.currentProcess() === null);
    const exits = await Promise.all(children.map((child) => options.waitForExit(child)));
    children.forEach((child, index) => {
      quietly(() => options.onChildExited?.(child, exits[index] === true));
    });
    if (!exits.every(Boolean)) return finish(false);
  }
  return finish(options.currentProcess() === null && options.liveProcesses().length === 0);
}

/** Whether a gateway may be spawned now. Ask this last: there must be no `await` between the answer and the spawn. */
export function lifecycleAllowsProcessSpawn(
  lifecycleClosing: boolean,
  profileWriterAdmissionClosed: boolean,
  liveOwnedProcessCount = 0,
): boolean {
  return !lifecycleClosing && !profileWriterAdmissionClosed && liveOwnedProcessCount === 0;
}
