import type { ChildProcess } from "node:child_process";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopExitPhase, ExitState } from "../../core/exit-state.ts";
import type { MessageKey } from "../../core/messages/en.ts";
import { type GatewayChildren, hasGatewayProcessExited } from "../gateway-children.ts";
import {
  type DesktopGatewayQuitResult,
  loadLaunchedGatewayRecord,
  requestVerifiedDesktopGatewayQuit,
} from "../ownership/desktop-gateway-ownership.ts";
import {
  GATEWAY_HARD_KILL_BACKSTOP_MS,
  GATEWAY_SHUTDOWN_KILL_AFTER_MS,
  type GatewayStop,
  UPDATE_GATEWAY_EXIT_TIMEOUT_MS,
} from "./gateway-stop.ts";
import type { GatewayProcessCleanup } from "./process-tree-cleanup.ts";
import { type DesktopQuitBudget, quitGatewayWithinBudget } from "./quit-budget.ts";

/** A killed child is gone almost at once, but the system may need a moment to report it. */
const EXIT_SLACK_MS = 1000;
const LAST_KILL_WAIT_MS = 5000;
const RECORD_POLL_MS = 200;

export interface OwnedGatewayQuitDeps {
  readonly platform: NodeJS.Platform;
  readonly log: DesktopLog;
  readonly exit: Pick<ExitState, "updateApplying">;
  readonly children: Pick<GatewayChildren, "diagnostics" | "ownershipContexts">;
  readonly cleanup: GatewayProcessCleanup;
  readonly stop: Pick<
    GatewayStop,
    | "clearKnownOwnedGatewayPidFile"
    | "gatewayHardTerminatedProcesses"
    | "gatewayProcessTreeTerminations"
    | "hardTerminateGatewayProcess"
    | "killWindowsTree"
    | "requestOwnedGatewayShutdown"
    | "terminateGatewayProcess"
    | "waitForGatewayProcessExit"
  >;
  setQuitStatus(key: MessageKey): void;
  setAppExitPhase(phase: DesktopExitPhase, reason: string): void;
}

/**
 * Ends one gateway child for the quit: asks it, waits for it, then terminates it with everything that it had started.
 * Each procedure answers whether the child is gone and never fails.
 */
export class OwnedGatewayQuit {
  readonly #deps: OwnedGatewayQuitDeps;

  constructor(deps: OwnedGatewayQuitDeps) {
    this.#deps = deps;
  }

  /** Kills the child at once. */
  forceOwnedGatewayForQuit(child: ChildProcess): void {
    // The process id of a child that has exited may belong to another program by now.
    if (hasGatewayProcessExited(child)) return;
    const { stop } = this.#deps;
    stop.gatewayHardTerminatedProcesses.add(child);
    if (this.#deps.platform !== "win32") return stop.terminateGatewayProcess(child, "SIGKILL");
    // A tree kill that failed or still runs must not stand in the way.
    this.#deps.children.diagnostics.get(child)?.requestTermination("SIGKILL");
    child.kill("SIGKILL");
  }

  /** True only when the child has exited and its process tree is confirmed gone. */
  async terminateOwnedGatewayForQuit(child: ChildProcess, budget: DesktopQuitBudget): Promise<boolean> {
    const { cleanup, platform, stop } = this.#deps;
    if (hasGatewayProcessExited(child)) return cleanup.confirmOwnedGatewayProcessCleanup(child, budget);
    if (budget.remainingTotalMs === 0) {
      this.forceOwnedGatewayForQuit(child);
      return false;
    }
    this.#noteStopReason(child);
    // This comes before the kill: while the gateway lives, its tasks can be told from others, even when it hangs.
    const treeStopped =
      platform === "win32" && child.pid !== undefined
        ? await this.#killWindowsTree(child, child.pid, budget)
        : await cleanup.confirmOwnedGatewayProcessCleanup(child, budget);
    this.forceOwnedGatewayForQuit(child);
    const exited = await stop.waitForGatewayProcessExit(child, budget.remainingTotalMs);
    this.#deps.log("quit_gateway_termination", { pid: child.pid ?? null, exited, treeStopped });
    return exited && treeStopped;
  }

  /** The quit that the user asked for, inside the budget that all gateways share. */
  async quitOwnedGateway(child: ChildProcess, budget: DesktopQuitBudget): Promise<boolean> {
    const { cleanup, log, stop } = this.#deps;
    const pid = child.pid ?? null;
    let isLegacy = false;
    let hasCleanedUp = false;
    this.#noteStopReason(child);
    await this.#awaitProof(child, budget);
    let isGone = await quitGatewayWithinBudget({
      budget,
      hasExited: () => hasGatewayProcessExited(child),
      requestQuit: (remainingMs) => this.#requestQuit(child, remainingMs),
      legacyDrain: () =>
        this.#deps.platform === "win32"
          ? this.#drainLegacyOnWindows(child, budget)
          : this.drainOwnedGatewayForLegacyQuit(child, "", true, true),
      waitForExit: (remainingMs) => stop.waitForGatewayProcessExit(child, remainingMs),
      terminate: () => {
        hasCleanedUp = true;
        return this.terminateOwnedGatewayForQuit(child, budget);
      },
      confirmExit: () => {
        hasCleanedUp = true;
        return cleanup.confirmOwnedGatewayProcessCleanup(child, budget);
      },
      onLegacyDrain: () => {
        isLegacy = true;
        this.#deps.setQuitStatus("quit.legacy");
      },
      onTerminating: () => this.#deps.setAppExitPhase("terminating", "quit cleanup deadline reached"),
    }).catch((error: Error) => {
      log("quit_gateway_drain_failed", { pid, error: error.message });
      return false;
    });
    if (!isGone && !isLegacy && !hasCleanedUp && budget.remainingTotalMs > 0) {
      // A gateway that refuses gets no further request, but it is still our child.
      const termination = await budget.termination(this.terminateOwnedGatewayForQuit(child, budget));
      isGone = termination.completed && termination.value;
    }
    // Older runtimes have no clean-up helper; their own shutdown ends their tasks.
    if (isLegacy && isGone) cleanup.forgetGatewayProcessCleanup(child);
    log("quit_gateway_exit", {
      pid,
      exited: isGone,
      rootExited: hasGatewayProcessExited(child),
      cleanupConfirmed: isGone,
      elapsedMs: Math.round(budget.elapsedMs),
      hardTerminated: stop.gatewayHardTerminatedProcesses.has(child),
    });
    return isGone;
  }

  /** The quit by a signal, which leaves the gateway the long time of its own drain. */
  async drainOwnedGatewayForLegacyQuit(
    child: ChildProcess,
    url: string,
    requestShutdown: boolean,
    requireAccepted = false,
  ): Promise<boolean> {
    const { log, platform, stop } = this.#deps;
    const finish = () => {
      const exited = hasGatewayProcessExited(child);
      log("quit_gateway_exit", { exited, hardTerminated: stop.gatewayHardTerminatedProcesses.has(child) });
      return exited;
    };
    if (hasGatewayProcessExited(child)) return finish();
    this.#noteStopReason(child);
    const accepted = requestShutdown ? await stop.requestOwnedGatewayShutdown(child, url) : null;
    if (requireAccepted && !accepted) return false;
    log("quit_gateway_shutdown_requested", { accepted, alreadyStopping: !requestShutdown });

    const terminateAndWait = async (backstopMs: number) => {
      stop.hardTerminateGatewayProcess(child, backstopMs);
      await stop.waitForGatewayProcessExit(child, backstopMs + EXIT_SLACK_MS);
      if (platform === "win32") await stop.clearKnownOwnedGatewayPidFile();
    };
    if (accepted === false) {
      // On POSIX the first signal only starts the gateway's own drain.
      const isKilledAtOnce = platform === "win32";
      await terminateAndWait(isKilledAtOnce ? GATEWAY_HARD_KILL_BACKSTOP_MS : GATEWAY_SHUTDOWN_KILL_AFTER_MS);
    } else {
      const exited = await stop.waitForGatewayProcessExit(child, UPDATE_GATEWAY_EXIT_TIMEOUT_MS);
      // Another operation that stops the child has its own deadline, which stays as it is.
      if (!exited && accepted) await terminateAndWait(GATEWAY_HARD_KILL_BACKSTOP_MS);
    }
    if (!hasGatewayProcessExited(child)) {
      stop.gatewayHardTerminatedProcesses.add(child);
      stop.terminateGatewayProcess(child, "SIGKILL");
      await stop.waitForGatewayProcessExit(child, LAST_KILL_WAIT_MS);
    }
    return finish();
  }

  #noteStopReason(child: ChildProcess): void {
    const reason = this.#deps.exit.updateApplying ? "desktop_update" : "desktop_quit";
    this.#deps.children.diagnostics.get(child)?.requestStop(reason);
  }

  /**
   * A gateway that is still starting cannot be asked yet. Without this wait it would become ready unasked, and then be
   * killed in the middle of its work.
   */
  async #awaitProof(child: ChildProcess, budget: DesktopQuitBudget): Promise<void> {
    const launch = this.#deps.children.ownershipContexts.get(child);
    while (!hasGatewayProcessExited(child) && budget.remainingCleanupMs > 0) {
      if (await loadLaunchedGatewayRecord(launch)) return;
      const waitMs = Math.min(RECORD_POLL_MS, budget.remainingCleanupMs);
      await this.#deps.stop.waitForGatewayProcessExit(child, waitMs);
    }
  }

  async #requestQuit(child: ChildProcess, remainingMs: number): Promise<DesktopGatewayQuitResult> {
    const record = await loadLaunchedGatewayRecord(this.#deps.children.ownershipContexts.get(child));
    const answer = record
      ? await requestVerifiedDesktopGatewayQuit(record, remainingMs)
      : ({ kind: "unreachable" } as const);
    this.#deps.log("quit_gateway_shutdown_requested", {
      pid: child.pid ?? null,
      ...answer,
      accepted: answer.kind === "quit_accepted",
      alreadyStopping: false,
    });
    return answer;
  }

  /** Every child is killed as a tree here: a development launch is only the runner that started the gateway. */
  async #killWindowsTree(child: ChildProcess, pid: number, budget: DesktopQuitBudget): Promise<boolean> {
    const { children, cleanup, log, stop } = this.#deps;
    cleanup.quitUnconfirmedProcessTrees.add(child);
    if (!stop.gatewayProcessTreeTerminations.has(child)) {
      stop.gatewayHardTerminatedProcesses.add(child);
      children.diagnostics.get(child)?.requestTermination("SIGKILL");
    }
    const isStopped = await stop.killWindowsTree(child, {
      pid,
      timeoutMs: budget.remainingTotalMs,
      // The child itself is killed next in any case.
      fallback: () => {},
      onFailure: (failure) => log("gateway_process_tree_termination_failed", failure),
    });
    if (isStopped) cleanup.quitUnconfirmedProcessTrees.delete(child);
    return isStopped;
  }

  async #drainLegacyOnWindows(child: ChildProcess, budget: DesktopQuitBudget): Promise<boolean> {
    const { log, stop } = this.#deps;
    if (hasGatewayProcessExited(child)) return true;
    const request = await budget.cleanup(stop.requestOwnedGatewayShutdown(child, ""));
    const accepted = request.completed && request.value;
    log("quit_gateway_shutdown_requested", { accepted, alreadyStopping: false });
    if (accepted && !hasGatewayProcessExited(child)) {
      await budget.cleanup(stop.waitForGatewayProcessExit(child, budget.remainingCleanupMs));
    }
    if (hasGatewayProcessExited(child)) return true;
    this.#deps.setAppExitPhase("terminating", "legacy Windows quit cleanup deadline reached");
    const termination = await budget.termination(this.terminateOwnedGatewayForQuit(child, budget));
    return termination.completed && termination.value;
  }
}
