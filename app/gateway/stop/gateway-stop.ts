import type { ChildProcess } from "node:child_process";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import type { Storage } from "../../platform/storage.ts";
import { type GatewayChildren, hasGatewayProcessExited } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import { type GatewayStopReason, stopAndJoinLifecycleProcesses } from "../gateway-lifecycle.ts";
import {
  loadLaunchedGatewayRecord,
  requestVerifiedDesktopGatewayShutdown,
} from "../ownership/desktop-gateway-ownership.ts";
import {
  type StartProcess,
  terminateWindowsProcessTree,
  type WindowsProcessTreeOptions,
} from "./windows-process-tree.ts";

/** Longer than the gateway's own slowest drain, so that none is cut off in the middle of a write. */
export const GATEWAY_SHUTDOWN_KILL_AFTER_MS = 75_000;
export const GATEWAY_HARD_KILL_BACKSTOP_MS = 5000;
const WINDOWS_PROCESS_TREE_KILL_TIMEOUT_MS = 5000;
export const UPDATE_GATEWAY_EXIT_TIMEOUT_MS = GATEWAY_SHUTDOWN_KILL_AFTER_MS + GATEWAY_HARD_KILL_BACKSTOP_MS;
const SYSTEM_SHUTDOWN_TIMEOUT_MS = 2000;

export interface GatewayStopDeps {
  readonly platform: NodeJS.Platform;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly startupLog: DesktopLog;
  readonly exit: ExitState;
  readonly profiles: Pick<DesktopProfiles, "stateDir">;
  readonly children: GatewayChildren;
  readonly connection: GatewayConnection;
  readonly spawnProcess?: StartProcess;
  desktopMonitoredFetch(url: string, init?: RequestInit): Promise<Response>;
  clearPreviewLeases(): void;
  cancelGatewayUnexpectedExitRestart(reason: string, mustComeBack?: boolean): void;
  dropLateReadiness(): void;
  joinGatewayProcessRetirements(): Promise<boolean>;
}

export interface TreeTermination {
  readonly result: Promise<boolean>;
  readonly controller: AbortController;
}

/**
 * Stops the gateway's children and proves that they are gone. A request to stop goes only to a listener that proves the
 * exact launch, and a signal only to a child that this process spawned.
 */
export class GatewayStop {
  readonly #deps: GatewayStopDeps;
  /** On Windows, the one tree kill in flight for a child. */
  readonly gatewayProcessTreeTerminations = new Map<ChildProcess, TreeTermination>();
  readonly gatewayHardTerminatedProcesses = new WeakSet<ChildProcess>();
  /** True while an operation quits and waits for the child's end. Then the child may drain on Windows, too. */
  allowGracefulShutdownWhileQuitting = false;
  /** How often an operation has stopped all children. Each may have changed what a start had read before. */
  stopCount = 0;
  #observesShutdownRequests = false;

  constructor(deps: GatewayStopDeps) {
    this.#deps = deps;
  }

  /** Every child that still belongs to this process and lives. */
  liveLifecycleOwnedGatewayProcesses(): ChildProcess[] {
    return this.#deps.children.live(this.#deps.connection.gatewayState.owned);
  }

  /**
   * Notes that the child's end is wanted. The note stays until the child's streams have closed, when its end is judged:
   * without it a clean stop would look like a crash, and be followed by a restart.
   */
  trackStoppingGatewayProcess(child: ChildProcess, reason: GatewayStopReason = "desktop_stop"): void {
    const { children } = this.#deps;
    children.diagnostics.get(child)?.requestStop(reason);
    if (child === children.current) this.#deps.dropLateReadiness();
    if (hasGatewayProcessExited(child) || children.stopping.has(child)) return;
    children.stopping.add(child);
    child.once("close", () => children.stopping.delete(child));
  }

  isCurrentGatewayShutdownRequest(url: string, method: string): boolean {
    const current = this.#deps.connection.gatewayState.url;
    if (method !== "POST" || !current || !URL.canParse(url) || !URL.canParse(current)) return false;
    const { origin, pathname } = new URL(url);
    return origin === new URL(current).origin && pathname === "/api/system/shutdown";
  }

  /**
   * The Control UI has asked the current gateway to shut down: its exit is no crash. A gateway that is not ready yet refuses such
   * a request, and its start must not wait for an end that never comes.
   */
  noteGatewayShutdownRequest(url: string, method: string): void {
    const { children, clock, connection, exit } = this.#deps;
    const { owned, status } = connection.gatewayState;
    const child = children.current;
    if (!child || !owned || status !== "ready") return;
    if (!this.isCurrentGatewayShutdownRequest(url, method)) return;
    this.trackStoppingGatewayProcess(child, "shutdown_endpoint");
    this.#deps.cancelGatewayUnexpectedExitRestart("Gateway shutdown endpoint requested", false);
    // No drain takes longer. A gateway that goes on has refused, and its next end is a crash like any other.
    clock.after(GATEWAY_SHUTDOWN_KILL_AFTER_MS, () => {
      if (children.current === child && exit.isStaying) children.stopping.delete(child);
    });
  }

  /** Watches the main window's own requests. Only the first call does something: later main windows use the same storage. */
  installGatewayShutdownRequestInterceptor(window: {
    readonly page: { readonly storage: Pick<Storage, "observeRequests"> };
  }): void {
    if (this.#observesShutdownRequests) return;
    this.#observesShutdownRequests = true;
    window.page.storage.observeRequests(({ url, method }) => this.noteGatewayShutdownRequest(url, method));
  }

  /** The older request, which any program on that port could answer. Only for a child without an ownership context. */
  async requestGatewayShutdown(url: string): Promise<boolean> {
    if (!url) return false;
    try {
      const response = await this.#deps.desktopMonitoredFetch(`${url}/api/system/shutdown`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: "{}",
        credentials: "omit",
        signal: AbortSignal.timeout(SYSTEM_SHUTDOWN_TIMEOUT_MS),
      });
      return response.ok;
    } catch {
      return false;
    }
  }

  /** Asks exactly this child to drain. */
  async requestOwnedGatewayShutdown(child: ChildProcess, url: string): Promise<boolean> {
    const launch = this.#deps.children.ownershipContexts.get(child);
    if (!launch) return this.requestGatewayShutdown(url);
    const record = await loadLaunchedGatewayRecord(launch);
    return record !== null && requestVerifiedDesktopGatewayShutdown(record);
  }

  terminateGatewayProcess(child: ChildProcess, signal: "SIGTERM" | "SIGKILL"): void {
    const { children, platform } = this.#deps;
    children.diagnostics.get(child)?.requestTermination(signal);
    if (child.pid !== undefined && children.treeLeaders.has(child)) {
      if (platform === "win32") return this.#terminateWindowsTree(child, child.pid, signal);
      try {
        process.kill(-child.pid, signal);
        return;
      } catch {
        // The group has gone; the child itself may still be there.
      }
    }
    child.kill(signal);
  }

  #terminateWindowsTree(child: ChildProcess, pid: number, signal: "SIGTERM" | "SIGKILL"): void {
    void this.killWindowsTree(child, {
      pid,
      timeoutMs: WINDOWS_PROCESS_TREE_KILL_TIMEOUT_MS,
      fallback: () => {
        if (!hasGatewayProcessExited(child)) child.kill(signal);
      },
      onFailure: (failure) =>
        this.#deps.log("gateway_process_tree_termination_failed", { ...failure, requestedSignal: signal }),
    });
  }

  /** Kills the child's process tree on Windows, or joins the kill that runs. True only when it is confirmed; never fails. */
  killWindowsTree(
    child: ChildProcess,
    kill: Pick<WindowsProcessTreeOptions, "fallback" | "onFailure" | "pid" | "timeoutMs">,
  ): Promise<boolean> {
    const terminations = this.gatewayProcessTreeTerminations;
    const running = terminations.get(child);
    if (running) return running.result;
    const { clock, spawnProcess } = this.#deps;
    const controller = new AbortController();
    const { signal } = controller;
    const result = terminateWindowsProcessTree({
      ...kill,
      clock,
      signal,
      ...(spawnProcess ? { spawnProcess } : {}),
    });
    terminations.set(child, { result, controller });
    void result.then(() => terminations.delete(child));
    return result;
  }

  /** Signals now, and kills the child when it still lives after the time. */
  hardTerminateGatewayProcess(child: ChildProcess, backstopMs = GATEWAY_HARD_KILL_BACKSTOP_MS): void {
    if (hasGatewayProcessExited(child)) return;
    this.gatewayHardTerminatedProcesses.add(child);
    this.#signalWithoutCleanup(child, "SIGTERM");
    this.#deps.clock.after(backstopMs, () => {
      if (!hasGatewayProcessExited(child)) this.#signalWithoutCleanup(child, "SIGKILL");
    });
  }

  #signalWithoutCleanup(child: ChildProcess, signal: "SIGTERM" | "SIGKILL"): void {
    this.terminateGatewayProcess(child, signal);
    // On Windows, every signal ends the gateway before it can remove the file itself.
    if (this.#deps.platform === "win32") void this.clearKnownOwnedGatewayPidFile();
  }

  /** Leaves "gateway.pid.lock" alone: it keeps the profile safe only while all programs lock the same file. */
  async clearKnownOwnedGatewayPidFile(): Promise<void> {
    await rm(join(this.#deps.profiles.stateDir, "gateway.pid"), { force: true }).catch(() => {});
  }

  /** Begins to stop the current child and returns at once. A caller that needs its end has to wait for it. */
  stopGateway(): void {
    const { children, connection, exit, platform } = this.#deps;
    this.#deps.cancelGatewayUnexpectedExitRestart("Gateway stop requested");
    this.#deps.clearPreviewLeases();
    const child = children.current;
    if (!child || !connection.gatewayState.owned) return;
    const { url } = connection.gatewayState;
    this.trackStoppingGatewayProcess(
      child,
      exit.updateApplying ? "desktop_update" : exit.isQuitting ? "desktop_quit" : "desktop_stop",
    );
    children.current = null;
    connection.transitionGatewayConnection({ status: "stopped", error: null, instanceId: null });
    if (platform !== "win32") return this.hardTerminateGatewayProcess(child, GATEWAY_SHUTDOWN_KILL_AFTER_MS);
    // A gateway that drains could outlive the shell, and keep the port and the profile.
    const mayDrain = !exit.isQuitting || this.allowGracefulShutdownWhileQuitting;
    if (!mayDrain) return this.hardTerminateGatewayProcess(child, GATEWAY_SHUTDOWN_KILL_AFTER_MS);
    void this.#drainOnWindows(child, url);
  }

  async #drainOnWindows(child: ChildProcess, url: string): Promise<void> {
    this.#deps.clock.after(GATEWAY_SHUTDOWN_KILL_AFTER_MS, () => this.hardTerminateGatewayProcess(child));
    if (!(await this.requestOwnedGatewayShutdown(child, url))) this.hardTerminateGatewayProcess(child);
  }

  /** False when the child still lives after the time. */
  waitForGatewayProcessExit(
    child: ChildProcess,
    timeoutMs = UPDATE_GATEWAY_EXIT_TIMEOUT_MS,
  ): Promise<boolean> {
    if (hasGatewayProcessExited(child)) return Promise.resolve(true);
    return new Promise((resolve) => {
      const settle = (exited: boolean) => {
        cancel();
        child.off("exit", onExit);
        child.off("close", onExit);
        resolve(exited);
      };
      const onExit = () => settle(true);
      const cancel = this.#deps.clock.after(timeoutMs, () => settle(hasGatewayProcessExited(child)));
      child.once("exit", onExit);
      // A child that could not be started closes without an exit.
      child.once("close", onExit);
    });
  }

  /**
   * True only when no child of this process lives and everything that the stopped ones had started is gone. Call this before
   * writing to the profile, handing over to an update or replacing the gateway.
   */
  async stopAndJoinAllLifecycleOwnedGateways(
    stopCurrentProcess: (child: ChildProcess) => void | Promise<void> = () => this.stopGateway(),
  ): Promise<boolean> {
    const { children, clock, connection, startupLog } = this.#deps;
    this.#deps.cancelGatewayUnexpectedExitRestart("Gateway stop/join requested");
    const startedAt = clock.monotonic();
    const report = (event: string, detail: Readonly<Record<string, unknown>>) =>
      startupLog(event, { ...detail, operationElapsedMs: Math.max(0, clock.monotonic() - startedAt) });
    const isJoined = await stopAndJoinLifecycleProcesses<ChildProcess>({
      currentProcess: () =>
        connection.gatewayState.owned && !hasGatewayProcessExited(children.current) ? children.current : null,
      stopCurrentProcess,
      liveProcesses: () => this.liveLifecycleOwnedGatewayProcesses(),
      waitForExit: (child) => this.waitForGatewayProcessExit(child),
      onStopRequested: ({ pid }) => report("gateway_stop_requested", { pid }),
      onChildExited: ({ pid }, exited) =>
        report(exited ? "gateway_child_exited" : "gateway_child_exit_wait", { pid, exited }),
      onComplete: (exited) => report("gateway_stop_join_complete", { exited }),
    });
    return isJoined && this.#deps.joinGatewayProcessRetirements();
  }

  /** Stops every child and forgets the gateway, or fails and changes nothing. */
  async stopOwnedGatewayAndWait(): Promise<void> {
    this.stopCount += 1;
    if (!(await this.stopAndJoinAllLifecycleOwnedGateways())) {
      throw new Error("The Desktop gateway did not stop before the recovery operation.");
    }
    // A start that was on its way may have spawned a new child meanwhile. Nothing could stop that one if it were forgotten.
    if (this.liveLifecycleOwnedGatewayProcesses().length > 0) return;
    this.#deps.connection.clearReusableGatewayState();
  }
}
