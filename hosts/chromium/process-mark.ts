import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";

/** What stands for a running process in a file: its id, and what tells it from a later process with the same id. */
export function markOf(pid: number): string {
  return `${pid} ${startOf(pid)}`;
}

export function isRunning(mark: string): boolean {
  const [pid = "", start = ""] = mark.split(/ (.*)/s);
  try {
    process.kill(Number(pid), 0);
  } catch (error) {
    if (!(error instanceof Error && "code" in error && error.code === "EPERM")) return false;
  }
  return startOf(Number(pid)) === start;
}

/** When the process began, or null when it has gone. Windows has no quick answer, so the id alone must do there. */
function startOf(pid: number): string | null {
  if (process.platform === "linux") {
    try {
      const text = readFileSync(`/proc/${pid}/stat`, "utf8");
      // The program's name comes first and may hold anything.
      const facts = text.slice(text.lastIndexOf(")") + 2).split(" ");
      // A process that has ended keeps its id until its parent takes note of it.
      return facts[0] === "Z" ? null : (facts[19] ?? null);
    } catch {
      return null;
    }
  }
  if (process.platform === "win32") return "";
  try {
    // Else the same moment would read otherwise once the user has another language or time zone.
    const env = { ...process.env, LC_ALL: "C", TZ: "UTC" };
    return execFileSync("ps", ["-o", "lstart=", "-p", String(pid)], { encoding: "utf8", env }).trim();
  } catch {
    return null;
  }
}
