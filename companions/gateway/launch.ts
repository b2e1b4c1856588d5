/** What marks the processes of one launch, and where a launch is closed. */
import { createHash } from "node:crypto";
import { join } from "node:path";

export const TASK_MARK_VARIABLE = "PELLOWMARSH_COMPANION_TASK";

/** Names a launch without giving its nonce away. */
export function launchMark(nonce: string): string {
  return createHash("sha256").update(nonce).digest("hex");
}

/** While this file exists, the launch starts no more tasks. */
export function launchFence(ownershipDirectory: string, mark: string): string {
  return join(ownershipDirectory, "closed", mark);
}

/** Enough to see that a key is another one, and too little to guess it from. */
export function keyDigest(key: string): string {
  return createHash("sha256").update(key).digest("hex").slice(0, 8);
}
