/** Tells one process from a later one that got the same id. */
import { readFileSync } from "node:fs";

/** When the process started, as text; null when there is no such process. */
export function startIdentity(pid: number | "self"): string | null {
  try {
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
