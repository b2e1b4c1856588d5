/**
 * The clean-up after one launch: closes it, ends every process that carries its mark, and confirms only when none is
 * left. It never touches the gateway itself, which may be alive, blocked or dead.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, isAbsolute } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import type { Control } from "../common/control.ts";
import { makePrivateDirectory } from "../common/files.ts";
import { record } from "../common/http.ts";
import { launchFence, launchMark, TASK_MARK_VARIABLE } from "./launch.ts";
import { isToken } from "./proofs.ts";

const CONFIRMATION = { protocol: "pellowmarsh-desktop-process-cleanup-v1", complete: true };
/** After this pause, a process that was just being made shows its own environment. */
const PAUSE_MS = 20;

interface CleanupRequest {
  readonly ownershipDirectory: string;
  readonly nonce: string;
  readonly timeoutMs: number;
}

function parseRequest(input: string): CleanupRequest | null {
  let value: ReturnType<typeof record>;
  try {
    value = record(JSON.parse(input));
  } catch {
    return null;
  }
  const { ownership_dir: ownershipDirectory, instance_nonce: nonce, timeout_ms: timeoutMs } = value ?? {};
  if (typeof ownershipDirectory !== "string" || !isAbsolute(ownershipDirectory)) return null;
  if (!isToken(nonce) || typeof timeoutMs !== "number") return null;
  return { ownershipDirectory, nonce, timeoutMs };
}

/**
 * The ids for `process.kill`. On macOS they name whole groups: the system hides the environment of its own programs, so the mark
 * is only found in the command of a group's first process.
 */
function markedProcesses(mark: string): number[] {
  if (process.platform === "darwin") {
    const options = { encoding: "utf8", maxBuffer: Number.POSITIVE_INFINITY } as const;
    return execFileSync("ps", ["-Aww", "-o", "pid=", "-o", "command="], options)
      .split("\n")
      .filter((line) => line.includes(mark))
      .map((line) => -Number.parseInt(line, 10));
  }
  const entry = `${TASK_MARK_VARIABLE}=${mark}`;
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name) && name !== String(process.pid))
    .filter((name) => {
      try {
        return readFileSync(`/proc/${name}/environ`, "latin1").split("\0").includes(entry);
      } catch {
        return false;
      }
    })
    .map(Number);
}

/** Answers whether the launch was left without processes in time. */
async function endLaunch({ ownershipDirectory, nonce, timeoutMs }: CleanupRequest): Promise<boolean> {
  const mark = launchMark(nonce);
  const fence = launchFence(ownershipDirectory, mark);
  makePrivateDirectory(dirname(fence));
  writeFileSync(fence, "", { mode: 0o600 });
  // The caller began to wait when this process was made, not when it came to this line.
  for (let quietLooks = 0; performance.now() < timeoutMs; await sleep(PAUSE_MS)) {
    const processes = markedProcesses(mark);
    for (const pid of processes) {
      try {
        process.kill(pid, "SIGKILL");
      } catch {
        // It ended by itself since the look.
      }
    }
    quietLooks = processes.length ? 0 : quietLooks + 1;
    if (quietLooks === 2) return true;
  }
  return false;
}

/** Reads the request from standard input; answers the exit status. */
export async function cleanupTrees(control: Control): Promise<number> {
  const fault = await control.strike("", ["wrong", "garbage", "flood", "cut"]);
  const request = parseRequest(await text(process.stdin));
  control.chatter("process clean-up");
  if (!request) return 2;
  const isComplete = await endLaunch(request);
  control.note("cleaned", { complete: isComplete });
  if (!isComplete || fault?.do === "cut") return 1;
  const confirmation = JSON.stringify({ ...CONFIRMATION, complete: fault?.do !== "wrong" });
  if (fault?.do === "flood") process.stdout.write(" ".repeat(64 * 1024));
  process.stdout.write(fault?.do === "garbage" ? "done" : confirmation);
  return 0;
}
