/** Tells one process from a later one that got the same id. */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";

/** When the process started, as text; null when there is no such process. */
export function startIdentity(pid: number): string | null {
  try {
    if (process.platform === "darwin") {
      const env = { ...process.env, LC_ALL: "C", LANG: "C" };
      const words = ["-o", "lstart=", "-p", String(pid)];
      const started = execFileSync("ps", words, { encoding: "utf8", env });
      return `posix-ps-lstart:${started.trim().replace(/\s+/g, " ")}`;
    }
    const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
    // The command name stands in parentheses and may hold blanks and parentheses itself.
    const [state, ...fields] = stat
      .slice(stat.lastIndexOf(")") + 1)
      .trim()
      .split(/\s+/);
    const ticks = fields[18];
    return ticks && state !== "Z" ? `linux-proc-start-ticks:${ticks}` : null;
  } catch {
    return null;
  }
}
