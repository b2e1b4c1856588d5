import { type ChildProcess, spawn } from "node:child_process";
import { type Clock, systemClock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { recordOf } from "../../core/record.ts";
import { hasGatewayProcessExited } from "../gateway-children.ts";
import type { LaunchFiles } from "../launch-files.ts";
import { DESKTOP_QUIT_TERMINATION_MS, DesktopQuitBudget } from "./quit-budget.ts";
import type { StartProcess } from "./windows-process-tree.ts";

const CLEANUP_PROTOCOL = "pellowmarsh-desktop-process-cleanup-v1";
const CLEANUP_OUTPUT_LIMIT = 8192;
const CLEANUP_TIMEOUT_MS = 5000;

/** What it takes to clean up after a child that has gone. Kept from its spawn until the clean-up is confirmed. */
export interface GatewayProcessCleanupContext {
  readonly command: string;
  /** The gateway's own arguments. The clean-up runs the same command with others. */
  readonly args: readonly string[];
  readonly cwd: string;
  readonly mode: "bundled" | "dev";
  readonly ownershipDir: string;
  readonly instanceNonce: string;
  /** Without keys and credentials. */
  readonly env: Readonly<Record<string, string | undefined>>;
}

export interface CleanupHost {
  readonly startProcess: StartProcess;
  sendSignal(pid: number, signal: "SIGKILL"): void;
}

const thisMachine: CleanupHost = {
  startProcess: spawn,
  sendSignal: (pid, signal) => process.kill(pid, signal),
};

function startHelper(launch: GatewayProcessCleanupContext, host: CleanupHost): ChildProcess {
  const arguments_ =
    launch.mode === "bundled"
      ? ["--internal-child", "process-tree", "--desktop-quit-cleanup"]
      : ["run", "--no-sync", "python", "-m", "pellowmarsh.process_tree", "--desktop-quit-cleanup"];
  const {
    PELLOWMARSH_DESKTOP_GATEWAY_INSTANCE_NONCE: _nonce,
    PELLOWMARSH_DESKTOP_GATEWAY_INSTANCE_ID: _id,
    PELLOWMARSH_DESKTOP_GATEWAY_OWNERSHIP_DIR: _dir,
    ...env
  } = launch.env;
  return host.startProcess(launch.command, arguments_, {
    cwd: launch.cwd,
    env,
    detached: true,
    windowsHide: true,
    stdio: ["pipe", "pipe", "pipe"],
  });
}

function isConfirmation(output: string): boolean {
  try {
    const answer = recordOf(JSON.parse(output));
    return (
      answer !== null &&
      Object.keys(answer).length === 2 &&
      answer.protocol === CLEANUP_PROTOCOL &&
      answer.complete === true
    );
  } catch {
    return false;
  }
}

/**
 * Runs the gateway runtime's helper, which ends every task process that one launch left behind. True only when it says
 * so; never fails, and leaves no helper behind.
 */
export async function cleanupDesktopProcessTrees(
  launch: GatewayProcessCleanupContext,
  budget: DesktopQuitBudget,
  host: CleanupHost = thisMachine,
): Promise<boolean> {
  if (budget.remainingTotalMs === 0 || budget.disposalSignal.aborted) return false;
  let helper: ChildProcess;
  try {
    helper = startHelper(launch, host);
  } catch {
    return false;
  }
  const stopHelper = () => {
    // A process id is reused after its process has exited, so it is used only while the handle lives.
    if (helper.pid === undefined || hasGatewayProcessExited(helper)) return;
    try {
      host.sendSignal(-helper.pid, "SIGKILL");
    } catch {
      helper.kill("SIGKILL");
    }
  };
  let giveUp = () => {};
  const confirmation = new Promise<boolean>((resolve) => {
    const chunks: Buffer[] = [];
    let size = 0;
    giveUp = () => {
      stopHelper();
      resolve(false);
    };
    helper.on("error", giveUp);
    helper.once("close", (code, signal) =>
      resolve(code === 0 && signal === null && isConfirmation(Buffer.concat(chunks).toString("utf8"))),
    );
    helper.stdout?.on("data", (chunk: Buffer) => {
      size += chunk.length;
      if (size > CLEANUP_OUTPUT_LIMIT) return giveUp();
      chunks.push(chunk);
    });
    // Read and thrown away: it may hold what must not be logged.
    helper.stderr?.resume();
    helper.stdin?.on("error", giveUp);
    const input = {
      ownership_dir: launch.ownershipDir,
      instance_nonce: launch.instanceNonce,
      timeout_ms: Math.min(CLEANUP_TIMEOUT_MS, budget.remainingTotalMs),
    };
    helper.stdin?.end(`${JSON.stringify(input)}\n`);
  });
  budget.disposalSignal.addEventListener("abort", giveUp, { once: true });
  const answer = await budget.termination(confirmation);
  budget.disposalSignal.removeEventListener("abort", giveUp);
  stopHelper();
  return answer.completed && answer.value;
}

export interface GatewayProcessCleanupDeps {
  readonly platform: NodeJS.Platform;
  readonly log: DesktopLog;
  readonly launchFiles: Pick<LaunchFiles, "forget">;
  readonly clock?: Clock;
  readonly host?: CleanupHost;
}

interface CleanupOperation {
  readonly budget: DesktopQuitBudget;
  readonly result: Promise<boolean>;
}

/**
 * Knows which children may still have task processes, and cleans up after each: in the background when it was stopped,
 * inside the quit's time when the application leaves. On Windows the whole tree is killed instead, and everything here
 * is confirmed at once.
 */
export class GatewayProcessCleanup {
  readonly #deps: GatewayProcessCleanupDeps;
  readonly #clock: Clock;
  /** Children whose clean-up is not confirmed yet. The spawn adds them. */
  readonly gatewayProcessCleanupContexts = new Map<ChildProcess, GatewayProcessCleanupContext>();
  /** Children whose process tree is not known to be gone in the current quit. */
  readonly quitUnconfirmedProcessTrees = new Set<ChildProcess>();
  readonly #confirmed = new WeakSet<ChildProcess>();
  readonly #operations = new Map<ChildProcess, CleanupOperation>();
  readonly #retirements = new Map<ChildProcess, Promise<boolean>>();
  readonly #failedRetirements = new Set<ChildProcess>();

  constructor(deps: GatewayProcessCleanupDeps) {
    this.#deps = deps;
    this.#clock = deps.clock ?? systemClock;
  }

  /** Starts or joins the child's one clean-up, and waits for it inside this budget. */
  async confirmOwnedGatewayProcessCleanup(
    child: ChildProcess,
    budget: DesktopQuitBudget,
    reportFailure = true,
  ): Promise<boolean> {
    if (this.#deps.platform === "win32" || this.#confirmed.has(child)) return true;
    if (reportFailure) this.quitUnconfirmedProcessTrees.add(child);
    const launch = this.gatewayProcessCleanupContexts.get(child);
    if (!launch) return false;
    const operation = this.#operations.get(child) ?? this.#begin(child, launch, budget);
    const answer = await budget.termination(operation.result);
    // A background clean-up must not outlive the quit that waited for it.
    if (!answer.completed && operation.budget !== budget) operation.budget.tighten(0, 0);
    return answer.completed && answer.value;
  }

  /** The child left nothing to clean up: it never started, or its runtime has ended its own tasks. */
  forgetGatewayProcessCleanup(child: ChildProcess): void {
    const launch = this.gatewayProcessCleanupContexts.get(child);
    if (launch) this.#deps.launchFiles.forget(launch.instanceNonce);
    this.gatewayProcessCleanupContexts.delete(child);
  }

  /** Completes when no clean-up of this child is running. */
  async joinRunningCleanup(child: ChildProcess): Promise<void> {
    await this.#operations.get(child)?.result;
  }

  /** Cleans up after a stopped child in the background. */
  retireStoppedGatewayProcessCleanup(child: ChildProcess): void {
    const isWaiting = this.gatewayProcessCleanupContexts.has(child) && !this.#retirements.has(child);
    if (this.#deps.platform === "win32" || !isWaiting) return;
    this.#retirements.set(child, this.#retire(child));
  }

  /** The same after a child that ended by itself. The next gateway doesn't wait for this, since the helper may hang. */
  retireCrashedGatewayProcessCleanup(child: ChildProcess): void {
    void this.#retire(child);
  }

  /**
   * Waits for the clean-ups after stopped children; false when one of them failed. One that had failed before this call gets
   * another try. Otherwise a single slow helper would refuse every gateway until the application is started again.
   */
  async joinGatewayProcessRetirements(): Promise<boolean> {
    for (const child of [...this.#failedRetirements]) {
      if (!this.gatewayProcessCleanupContexts.has(child)) continue;
      this.#failedRetirements.delete(child);
      this.#retirements.set(child, this.#retire(child));
    }
    return (await Promise.all(this.#retirements.values())).every(Boolean);
  }

  /** True only when nothing that any gateway had started is left, so that the state behind the proofs may be replaced. */
  async confirmStoppedGatewayProcessScopes(): Promise<boolean> {
    const children = [...this.gatewayProcessCleanupContexts.keys()];
    if (!children.every(hasGatewayProcessExited)) return false;
    const confirmations = await this.#withinTermination((budget) =>
      Promise.all(children.map((child) => this.confirmOwnedGatewayProcessCleanup(child, budget, false))),
    );
    return confirmations.every(Boolean) && (await this.joinGatewayProcessRetirements());
  }

  #begin(
    child: ChildProcess,
    launch: GatewayProcessCleanupContext,
    budget: DesktopQuitBudget,
  ): CleanupOperation {
    const run = async () => {
      const complete = await cleanupDesktopProcessTrees(launch, budget, this.#deps.host);
      this.#operations.delete(child);
      if (complete) {
        this.#confirmed.add(child);
        this.forgetGatewayProcessCleanup(child);
        this.#retirements.delete(child);
        this.#failedRetirements.delete(child);
        this.quitUnconfirmedProcessTrees.delete(child);
      }
      this.#deps.log("quit_gateway_process_cleanup", { pid: child.pid ?? null, complete });
      return complete;
    };
    const operation = { budget, result: run() };
    this.#operations.set(child, operation);
    return operation;
  }

  async #retire(child: ChildProcess): Promise<boolean> {
    const isConfirmed = await this.#withinTermination((budget) =>
      this.confirmOwnedGatewayProcessCleanup(child, budget, false),
    ).catch(() => {
      this.#deps.log("stopped_gateway_process_cleanup_failed", { pid: child.pid ?? null });
      return false;
    });
    if (!isConfirmed && this.#retirements.has(child)) this.#failedRetirements.add(child);
    return isConfirmed;
  }

  async #withinTermination<T>(work: (budget: DesktopQuitBudget) => Promise<T>): Promise<T> {
    const budget = new DesktopQuitBudget(0, DESKTOP_QUIT_TERMINATION_MS, this.#clock);
    try {
      return await work(budget);
    } finally {
      budget.dispose();
    }
  }
}
