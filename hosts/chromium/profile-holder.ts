import { readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type Clock, systemClock } from "../../app/core/clock.ts";
import { isRunning, markOf } from "./process-mark.ts";

/**
 * Notes which browser has a profile. The browser's own lock does not tell: the browser gives it back first, and writes down
 * afterwards what its pages have stored.
 */
export function noteHolder(profileDir: string, pid: number): void {
  writeFileSync(recordOf(profileDir), markOf(pid));
}

/**
 * Waits for the browser of an application that has just left or died: two browsers must never share a profile. After five
 * seconds, this ends a browser that is still at work, because a page from outside the application keeps it open. After ten
 * seconds the browser hangs, and only its own lock can keep the new one away.
 */
export async function profileIsFree(profileDir: string, clock: Clock = systemClock): Promise<void> {
  for (let tries = 0; tries < 500 && isHeld(profileDir); tries++) {
    if (tries === 250) endIfAtWork(profileDir);
    await new Promise<void>((resolve) => clock.after(20, resolve, { keepsProcessAlive: true }));
  }
}

/** A browser that has given its own lock back is writing down what pages have stored, and a signal would cut that off. */
function endIfAtWork(profileDir: string): void {
  try {
    const pid = Number.parseInt(readFileSync(recordOf(profileDir), "utf8"), 10);
    if (readlinkSync(join(profileDir, "SingletonLock")).endsWith(`-${pid}`)) process.kill(pid, "SIGTERM");
  } catch {
    // The browser has just ended, or has no lock any more.
  }
}

function isHeld(profileDir: string): boolean {
  // On Windows, another program may soon have the same id. So the browser itself has to refuse a profile that is in use.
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
