/**
 * Runs the gateway runtime's other modes, which look at the profile, repair it and replace it. `run` completes only when the
 * process has really gone: until then it may write.
 */
import { type ChildProcess, spawn } from "node:child_process";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopProfilePaths } from "../../core/profile-paths.ts";
import { DesktopStartupError, startupFailureCode } from "../../core/startup-error.ts";
import { parseJson } from "../parse-json.ts";
import { type GatewayRuntimes, RUNTIME_OUTPUT_ENVIRONMENT, runtimeCommandArgs } from "./gateway-runtime.ts";

/** How long an engine may go on after it was asked to end. */
const ENGINE_HARD_KILL_AFTER_MS = 5_000;
/** In characters. Enough for the line that is meant for people. */
const ERROR_OUTPUT_LIMIT = 16 * 1024;

export interface EngineCommand {
  /** The command with its options. They follow the runtime's own arguments. */
  readonly words: readonly string[];
  /** Names the command in the log. */
  readonly name: string;
  /** Begins the texts of its failures. */
  readonly subject: string;
  readonly isMutating: boolean;
  /** The command opens no server, and contacts none. */
  readonly isOffline: boolean;
  readonly input?: string;
  /** Without one, the command may take as long as it needs. */
  readonly timeoutMs?: number;
  /** What the failure says after a time-out, in place of the subject and "timed out". */
  readonly timeoutText?: string;
  /** In characters of the decoded output. */
  readonly outputLimit: number;
  /** The command changes too much to be stopped half-way. When it prints too much, it fails only after its end. */
  readonly mayFinish?: true;
}

export interface EngineEnd {
  /** Null when a signal has ended it. */
  readonly code: number | null;
  readonly output: string;
  /** Only the beginning. It may hold local details: never for the log. */
  readonly errorOutput: string;
}

export interface EngineRun {
  /** Fails when the command could not be started, took too long or printed too much. */
  readonly result: Promise<EngineEnd>;
  /** Never fails. After it, the engine writes nothing more. */
  readonly ended: Promise<void>;
}

export interface EngineDeps {
  readonly clock: Clock;
  readonly startupLog: DesktopLog;
  readonly runtimes: Pick<GatewayRuntimes, "resolveGatewayRuntime" | "desktopChildEnvironment">;
}

export class Engine {
  readonly #deps: EngineDeps;

  constructor(deps: EngineDeps) {
    this.#deps = deps;
  }

  /** Settles when the engine has ended, so that its caller may let others write. */
  async run(profile: DesktopProfilePaths, command: EngineCommand): Promise<EngineEnd> {
    const { result, ended } = await this.start(profile, command);
    try {
      return await result;
    } finally {
      await ended;
    }
  }

  async start(profile: DesktopProfilePaths, command: EngineCommand): Promise<EngineRun> {
    const { runtimes } = this.#deps;
    const { input, isOffline, words } = command;
    const runtime = await runtimes.resolveGatewayRuntime();
    const child = spawn(runtime.command, runtimeCommandArgs(runtime, words), {
      cwd: runtime.cwd,
      env: runtimes.desktopChildEnvironment(profile, {
        ...RUNTIME_OUTPUT_ENVIRONMENT,
        ...(isOffline && { PELLOWMARSH_RECOVERY_OFFLINE: "1" }),
      }),
      stdio: [input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
      windowsHide: true,
    });
    return followEngine(this.#deps, child, command);
  }
}

/** What a command's one document says. If it isn't valid, the failure names a bad exit status, unless the parser's has a code. */
export function readDocument<T>(
  { code, output }: EngineEnd,
  { subject }: Pick<EngineCommand, "subject">,
  parse: (document: unknown) => T,
): T {
  try {
    return parse(parseJson(output));
  } catch (error) {
    throw code === 0 || startupFailureCode(error)
      ? error
      : new Error(`${subject} failed with exit code ${code ?? "unknown"}.`);
  }
}

function followEngine(
  { clock, startupLog }: Pick<EngineDeps, "clock" | "startupLog">,
  child: ChildProcess,
  command: EngineCommand,
): EngineRun {
  const { name, subject, timeoutMs } = command;
  const startedAt = clock.wall();
  const about = () => ({
    command: name,
    pid: child.pid,
    durationMs: Math.max(0, clock.wall() - startedAt),
  });
  startupLog("recovery_child_spawned", { command: name, pid: child.pid, mutating: command.isMutating });

  let cancelHardKill = () => {};
  const ended = new Promise<void>((resolve) => {
    // A child that could not be started has no exit, only a close.
    for (const event of ["exit", "close"]) child.once(event, () => resolve());
  }).then(() => cancelHardKill());
  const stop = () => {
    child.kill();
    cancelHardKill();
    cancelHardKill = clock.after(ENGINE_HARD_KILL_AFTER_MS, () => child.kill("SIGKILL"));
  };

  const result = new Promise<EngineEnd>((resolve, reject) => {
    const tooLate = () => {
      startupLog("recovery_child_timeout", { ...about(), timeoutMs });
      reject(new DesktopStartupError("profile_timed_out", command.timeoutText ?? `${subject} timed out.`));
      stop();
    };
    const cancelTimeout = timeoutMs === undefined ? () => {} : clock.after(timeoutMs, tooLate);
    let output = "";
    let errorOutput = "";
    let isOversized = false;
    // Where the system has no file handle left, a child has no streams, only an error.
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      if (isOversized) return;
      output += text;
      if (output.length <= command.outputLimit) return;
      isOversized = true;
      output = "";
      if (!command.mayFinish) stop();
    });
    // Read to the end, so that the child never waits.
    child.stderr?.setEncoding("utf8").on("data", (text: string) => {
      if (errorOutput.length < ERROR_OUTPUT_LIMIT) errorOutput += text.slice(0, ERROR_OUTPUT_LIMIT);
    });
    child.once("error", (error) => {
      cancelTimeout();
      startupLog("recovery_child_error", { ...about(), error: error.message });
      reject(error);
    });
    child.once("close", (code, signal) => {
      cancelTimeout();
      const { durationMs, ...who } = about();
      startupLog("recovery_child_exit", { ...who, code, signal, durationMs });
      if (isOversized) reject(new Error(`${subject} output exceeded its limit.`));
      else resolve({ code, output, errorOutput });
    });
    // An engine that ends early doesn't read its input. That is no failure: its output counts.
    child.stdin?.on("error", () => {});
    child.stdin?.end(command.input);
  });
  return { result, ended };
}
