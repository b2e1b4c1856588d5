import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isRunning, markOf } from "./process-mark.ts";

/**
 * Which browser has a profile. Its own lock does not tell: it gives that back first, and writes down what its pages have
 * stored afterwards.
 */
export function noteHolder(profileDir: string, pid: number): void {
  writeFileSync(recordOf(profileDir), markOf(pid));
}

/**
 * Waits for a browser whose application has just left or died: two must never share a profile. After ten seconds
 * it hangs, and only its own lock can keep the new one away.
 */
export async function profileIsFree(profileDir: string): Promise<void> {
  for (let tries = 0; tries < 500 && isHeld(profileDir); tries++) await wait(20);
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
