/**
 * Runs the recovery commands of the gateway runtime, the only way by which the shell changes a profile's credential and
 * configuration. Time and output are bounded, and a writer slot is held until the engine has really ended.
 */

import { type ChildProcess, spawn } from "node:child_process";
import { DesktopStartupError, startupFailureCode } from "../core/boot-status.ts";
import type { Clock } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import { messageOf } from "../core/message-of.ts";
import type { DesktopProfilePaths } from "../core/profile-paths.ts";
import type { StartupStages } from "../core/startup-stages.ts";
import type { DesktopWriterAdmission } from "../core/writer-admission.ts";
import {
  type ChildEnvironment,
  type GatewayRuntime,
  RUNTIME_OUTPUT_ENVIRONMENT,
  runtimeCommandArgs,
} from "./gateway-runtime.ts";
import { parseJson } from "./parse-json.ts";
import {
  parseRecoveryProtocol,
  type RecoveryProtocolResult,
  type RecoveryState,
  recoveryFailureResult,
} from "./recovery-protocol.ts";

/** In characters of the decoded output. */
export const RECOVERY_STDOUT_LIMIT = 2 * 1024 * 1024;
const RECOVERY_COMMAND_TIMEOUT_MS = 60_000;
const RECOVERY_MUTATING_COMMAND_TIMEOUT_MS = 120_000;
/** How long an engine may go on after it was asked to end. */
const RECOVERY_HARD_KILL_AFTER_MS = 5_000;
/** How long a command waits for another holder of the profile's locks, such as an exiting gateway. */
export const RECOVERY_LOCK_TIMEOUT_SECONDS = 5;

const PROFILE_KIND_COMMANDS = ["inspect", "reconcile", "choose-workspace"];

export interface RecoveryRunnerDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly startupLog: DesktopLog;
  readonly stages: Pick<StartupStages, "observe">;
  readonly writers: Pick<DesktopWriterAdmission, "begin">;
  readonly recovery: Pick<RecoveryState, "recoveryOperationBusy">;
  readonly runtimes: {
    resolveGatewayRuntime(): Promise<GatewayRuntime>;
    desktopChildEnvironment(
      profile: DesktopProfilePaths,
      additions?: Readonly<ChildEnvironment>,
    ): ChildEnvironment;
  };
}

export interface RecoveryCommandOptions {
  /** What the engine reads from its standard input. */
  readonly input?: string;
  /**
   * The caller holds a writer slot already. The failure after a time-out then waits for the engine's end, because the
   * caller frees its slot on it.
   */
  readonly writerReserved?: boolean;
}

export class RecoveryRunner {
  readonly #deps: RecoveryRunnerDeps;

  constructor(deps: RecoveryRunnerDeps) {
    this.#deps = deps;
  }

  /** Answers the engine's verdict, also when that is a refusal. Fails when there is none. */
  async runRecoveryCli(
    profile: DesktopProfilePaths,
    commandArgs: readonly string[],
    { input = "", writerReserved = false }: RecoveryCommandOptions = {},
  ): Promise<RecoveryProtocolResult> {
    const { stages, writers, recovery, runtimes } = this.#deps;
    const word = commandArgs[0];
    const isMutating = word !== "inspect";
    stages.observe(isMutating ? "profile-reconcile" : "profile-inspect", { command: word ?? "unknown" });
    const needsSlot = isMutating && !writerReserved && !recovery.recoveryOperationBusy;
    const finish = needsSlot ? writers.begin(`recovery ${word ?? "operation"}`) : () => {};
    let run: EngineRun;
    try {
      const runtime = await runtimes.resolveGatewayRuntime();
      const child = spawn(
        runtime.command,
        runtimeCommandArgs(runtime, ["recovery", ...withProfileKind(commandArgs)]),
        {
          cwd: runtime.cwd,
          env: runtimes.desktopChildEnvironment(profile, {
            ...RUNTIME_OUTPUT_ENVIRONMENT,
            PELLOWMARSH_RECOVERY_OFFLINE: "1",
          }),
          stdio: ["pipe", "pipe", "pipe"],
          windowsHide: true,
        },
      );
      run = followEngine(this.#deps, child, word ?? "unknown", isMutating, input);
    } catch (error) {
      finish();
      throw error;
    }
    const ended = run.ended.then(finish);
    try {
      return await run.result;
    } finally {
      if (isMutating && !needsSlot) await ended;
    }
  }

  /** The read-only look at a profile. Never fails: what cannot be inspected needs recovery. */
  async inspectDesktopProfile(profile: DesktopProfilePaths): Promise<RecoveryProtocolResult> {
    try {
      return await this.runRecoveryCli(profile, ["inspect", "--home", profile.home, "--json"]);
    } catch (error) {
      this.#deps.log("recovery_inspect_failed", {
        profileKind: profile.kind,
        error: messageOf(error) || "unknown error",
      });
      return recoveryFailureResult(
        profile.home,
        "desktop_recovery_inspect_failed",
        startupFailureCode(error),
      );
    }
  }
}

function withProfileKind(commandArgs: readonly string[]): readonly string[] {
  const needsKind =
    PROFILE_KIND_COMMANDS.includes(commandArgs[0] ?? "") && !commandArgs.includes("--profile-kind");
  return needsKind ? [...commandArgs, "--profile-kind", "desktop-primary"] : commandArgs;
}

interface EngineRun {
  readonly result: Promise<RecoveryProtocolResult>;
  /** Never fails. After it, the engine writes nothing more. */
  readonly ended: Promise<void>;
}

function followEngine(
  { clock, startupLog }: Pick<RecoveryRunnerDeps, "clock" | "startupLog">,
  child: ChildProcess,
  command: string,
  isMutating: boolean,
  input: string,
): EngineRun {
  const startedAt = clock.wall();
  const about = () => ({
    command,
    pid: child.pid,
    durationMs: Math.max(0, clock.wall() - startedAt),
  });
  startupLog("recovery_child_spawned", { command, pid: child.pid, mutating: isMutating });

  let cancelHardKill = () => {};
  const ended = new Promise<void>((resolve) => {
    // A child that could not be started has no exit, only a close.
    for (const event of ["exit", "close"]) child.once(event, () => resolve());
  }).then(() => cancelHardKill());
  const stop = () => {
    child.kill();
    cancelHardKill();
    cancelHardKill = clock.after(RECOVERY_HARD_KILL_AFTER_MS, () => child.kill("SIGKILL"));
  };

  const result = new Promise<RecoveryProtocolResult>((resolve, reject) => {
    const timeoutMs = isMutating ? RECOVERY_MUTATING_COMMAND_TIMEOUT_MS : RECOVERY_COMMAND_TIMEOUT_MS;
    const cancelTimeout = clock.after(timeoutMs, () => {
      startupLog("recovery_child_timeout", { ...about(), timeoutMs });
      reject(new DesktopStartupError("profile_timed_out", "Recovery command timed out."));
      stop();
    });
    let output = "";
    let isOversized = false;
    // Where the system has no file handle left, a child has no streams, only an error.
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      if (isOversized) return;
      output += text;
      if (output.length <= RECOVERY_STDOUT_LIMIT) return;
      isOversized = true;
      output = "";
      stop();
    });
    // May hold local details: read, so that the child never waits, and forgotten.
    child.stderr?.resume();
    child.once("error", (error) => {
      cancelTimeout();
      startupLog("recovery_child_error", { ...about(), error: error.message });
      reject(error);
    });
    child.once("close", (code, signal) => {
      cancelTimeout();
      const { durationMs, ...subject } = about();
      startupLog("recovery_child_exit", { ...subject, code, signal, durationMs });
      if (isOversized) return reject(new Error("Recovery command output exceeded its limit."));
      try {
        resolve(parseRecoveryProtocol(parseJson(output)));
      } catch (error) {
        const status = code ?? "unknown";
        reject(code === 0 ? error : new Error(`Recovery command failed with exit code ${status}.`));
      }
    });
    // An engine that ends early is judged by its output.
    child.stdin?.on("error", () => {});
    child.stdin?.end(input);
  });
  return { result, ended };
}
