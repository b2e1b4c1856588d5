import type { ChildProcess } from "node:child_process";
import type { BootStatus } from "../../core/boot-status.ts";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { orDiskFull } from "../../profile/recovery/profile-failure.ts";
import type { GatewayChildren } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import type { GatewayTelemetry } from "../gateway-telemetry.ts";
import type { GatewayProcessCleanup } from "../stop/process-tree-cleanup.ts";
import type { GatewayLogFile } from "./gateway-log-file.ts";
import { appendGatewayOutputTail, classifyGatewayExit, isGatewayPortLost } from "./gateway-output.ts";
import type { GatewayReadyAuthority, GatewayRestart } from "./gateway-restart.ts";

/** How long the streams may stay open after the exit. */
const STREAMS_CLOSE_PATIENCE_MS = 2000;

export interface GatewayChildHandlersDeps {
  readonly applicationVersion: string;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly startupLog: DesktopLog;
  readonly exit: ExitState;
  readonly profiles: Pick<DesktopProfiles, "userDataDir">;
  readonly boot: Pick<BootStatus, "sendBootError">;
  readonly children: GatewayChildren;
  readonly connection: GatewayConnection;
  readonly restart: GatewayRestart;
  readonly cleanup: Pick<
    GatewayProcessCleanup,
    | "forgetGatewayProcessCleanup"
    | "retireCrashedGatewayProcessCleanup"
    | "retireStoppedGatewayProcessCleanup"
  >;
  readonly telemetry: GatewayTelemetry;
  hasExplicitGatewayPort(): boolean;
  publishTerminalGatewayExitError(failure: Error): void;
}

export interface FirstOutput {
  readonly afterMs: number;
  readonly stream: "stdout" | "stderr";
}

/**
 * Follows one child from its spawn to its end: keeps the tail of its output, and judges the end only when its streams
 * have closed, since the reason is often the last thing that it prints.
 */
export class GatewayChildHandlers {
  readonly #deps: GatewayChildHandlersDeps;
  readonly #child: ChildProcess;
  readonly #log: GatewayLogFile;
  readonly #port: number;
  readonly #spawnedAt: number;
  #outputTail = "";
  #isSpawnConfirmed = false;
  #cancelPatience = () => {};
  firstOutput: FirstOutput | null = null;

  /** Attaches every handler at once: nothing may happen to a child between its spawn and its first listener. */
  constructor(
    deps: GatewayChildHandlersDeps,
    child: ChildProcess,
    launch: { readonly log: GatewayLogFile; readonly port: number; readonly spawnedAt: number },
  ) {
    this.#deps = deps;
    this.#child = child;
    this.#log = launch.log;
    this.#port = launch.port;
    this.#spawnedAt = launch.spawnedAt;
    child.once("spawn", () => this.#onSpawn());
    child.stdout?.on("data", (chunk: Buffer) => this.#onOutput("stdout", chunk));
    child.stderr?.on("data", (chunk: Buffer) => this.#onOutput("stderr", chunk));
    // Nothing is ever written there, but a pipe can fail all the same.
    child.stdin?.on("error", () => {});
    child.once("exit", () => this.#onExit());
    child.once("close", (code, signal) => this.#onClose(code, signal));
    child.on("error", (error) => this.#onError(error));
  }

  sinceSpawnMs(): number {
    return Math.max(0, this.#deps.clock.wall() - this.#spawnedAt);
  }

  get #isCurrent(): boolean {
    return this.#deps.children.current === this.#child;
  }

  #onSpawn(): void {
    this.#isSpawnConfirmed = true;
    this.#deps.startupLog("gateway_child_spawned", {
      pid: this.#child.pid,
      port: this.#port,
      spawnToChildMs: this.sinceSpawnMs(),
    });
  }

  #onOutput(stream: FirstOutput["stream"], chunk: Buffer): void {
    if (!this.firstOutput) {
      this.firstOutput = { afterMs: this.sinceSpawnMs(), stream };
      // What the gateway prints stays in its own log.
      this.#deps.startupLog("gateway_process_output_first", {
        pid: this.#child.pid,
        port: this.#port,
        stream,
        bytes: chunk.length,
        spawnToOutputMs: this.firstOutput.afterMs,
      });
    }
    this.#outputTail = appendGatewayOutputTail(this.#outputTail, chunk);
    this.#log.write(chunk);
  }

  #onExit(): void {
    const { children, cleanup, clock, connection, exit } = this.#deps;
    // Another program may take the port from now on, and must not get the user's requests. What happens next is decided at the
    // close.
    if (this.#isCurrent && connection.gatewayState.status === "ready") {
      connection.transitionGatewayConnection({ status: "stopped" });
    }
    if (!exit.isQuitting && !exit.updateApplying) {
      if (children.stopping.has(this.#child)) cleanup.retireStoppedGatewayProcessCleanup(this.#child);
      else cleanup.retireCrashedGatewayProcessCleanup(this.#child);
    }
    // A task process that inherited the streams would hold them open, and hide the gateway's end for as long as it lives.
    this.#cancelPatience = clock.after(STREAMS_CLOSE_PATIENCE_MS, () => {
      this.#child.stdout?.destroy();
      this.#child.stderr?.destroy();
    });
  }

  #onClose(code: number | null, signal: NodeJS.Signals | null): void {
    const { children, connection, exit, log, profiles, restart, telemetry } = this.#deps;
    this.#cancelPatience();
    const message = `gateway exited code=${code} signal=${signal}`;
    const isAbnormal = signal !== null || (code !== null && code !== 0);
    const isCurrent = this.#isCurrent;
    const isStopping = children.stopping.has(this.#child);
    const readyAuthority = restart.takeReadyAuthority(this.#child);
    const isUnexpected = isCurrent && readyAuthority !== null && !exit.isQuitting && !isStopping;
    log("gateway_exited", {
      pid: this.#child.pid,
      code,
      signal,
      abnormalExit: isAbnormal,
      current: isCurrent,
      ready: readyAuthority !== null,
      quitting: exit.isQuitting,
      gatewayStopping: isStopping,
    });
    if (isUnexpected && isAbnormal) {
      telemetry.recordCrash({
        component: "gateway",
        errorCode: "gateway_unexpected_exit",
        reason: "abnormal_exit",
      });
    }
    this.#log.close(`\n[desktop] ${message}\n`);
    // A child that was stopped or replaced changes nothing that is published.
    if (!isCurrent) return;
    children.current = null;
    if (exit.isQuitting) return connection.transitionGatewayConnection({ status: "stopped" });

    const told = classifyGatewayExit(message, this.#outputTail, this.#deps.applicationVersion);
    const failure = isAbnormal ? orDiskFull(told, profiles.userDataDir) : told;
    children.failures.set(this.#child, failure);
    this.#answerEnd(failure, isAbnormal || isUnexpected, readyAuthority);
  }

  /** The current child has ended. A new one follows, on another port or as a restart, or the user is told. */
  #answerEnd(failure: Error, isCrash: boolean, readyAuthority: GatewayReadyAuthority | null): void {
    const { connection, restart, telemetry } = this.#deps;
    const wasReady = readyAuthority !== null;
    telemetry.advanceGatewayStartTelemetry("spawn", "spawn_failed");
    if (isGatewayPortLost(failure) && !wasReady && !this.#deps.hasExplicitGatewayPort()) {
      // The start goes on with the next port.
      return connection.transitionGatewayConnection({ status: "stopped", error: null });
    }
    if (!isCrash) restart.cancelGatewayUnexpectedExitRestart("Gateway exited normally", false);
    else if (restart.scheduleGatewayUnexpectedExitRestart(failure, wasReady, readyAuthority)) return;
    this.#deps.publishTerminalGatewayExitError(failure);
  }

  #onError(error: Error): void {
    const { children, cleanup, connection, exit, log, restart } = this.#deps;
    const isCurrent = this.#isCurrent;
    if (this.#isSpawnConfirmed) {
      // A signal or message could not be delivered. Only the close says that a running child has ended.
      if (isCurrent) log("gateway_child_process_error", { pid: this.#child.pid, error: error.message });
      return;
    }
    const failure = new Error(`gateway failed to start: ${error.message}`);
    cleanup.forgetGatewayProcessCleanup(this.#child);
    this.#log.close();
    if (!isCurrent) return;
    children.current = null;
    children.failures.set(this.#child, failure);
    if (exit.isQuitting) return connection.transitionGatewayConnection({ status: "stopped" });
    this.#answerEnd(failure, true, restart.takeReadyAuthority(this.#child));
  }
}
