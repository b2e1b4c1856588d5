import { readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type Clock, systemClock } from "../../app/core/clock.ts";
import { isRunning, markOf } from "./process-mark.ts";

/**
 * Which browser has a profile. Its own lock does not tell: it gives that back first, and writes down what its pages have
 * stored afterwards.
 */
export function noteHolder(profileDir: string, pid: number): void {
  writeFileSync(recordOf(profileDir), markOf(pid));
}

/**
 * Waits for a browser whose application has just left or died: two must never share a profile. After five seconds, one that
 * a page from outside the application keeps open is ended. After ten it hangs, and only its own lock can keep the new one
 * away.
 */
export async function profileIsFree(profileDir: string, clock: Clock = systemClock): Promise<void> {
  for (let tries = 0; tries < 500 && isHeld(profileDir); tries++) {
    if (tries === 250) endIfAtWork(profileDir);
    await new Promise<void>((resolve) => clock.after(20, resolve, { keepsProcessAlive: true }));
  }
}

/** One that has given its own lock back is writing down what pages have stored, and a signal would cut that off. */
function endIfAtWork(profileDir: string): void {
  try {
    const pid = Number.parseInt(readFileSync(recordOf(profileDir), "utf8"), 10);
    if (readlinkSync(join(profileDir, "SingletonLock")).endsWith(`-${pid}`)) process.kill(pid, "SIGTERM");
  } catch {
    // It has just ended, or has no lock any more.
  }
}

function isHeld(profileDir: string): boolean {
  // There an id may soon be another program's; the browser itself has to refuse.
  if (process.platform === "win32") return false;
  try {
    return isRunning(readFileSync(recordOf(profileDir), "utf8"));
  } catch {
    return false;
  }
}

function recordOf(profileDir: string): string {
  return join(profileDir, "holder");
}
