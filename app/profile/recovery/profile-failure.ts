import { statfsSync } from "node:fs";
import type { StartupFailureCode } from "../../core/boot-state.ts";
import { DesktopStartupError, startupFailureCode } from "../../core/startup-error.ts";

/** With less room than this, the next change of a profile fails. */
const FULL_BYTES = 256 * 1024;

/** Why the profile could not be changed, if there is a code for it. No engine reports a full disk, so this looks at the disk. */
export function profileFailureCode(failure: unknown, userDataDir: string): StartupFailureCode | undefined {
  return startupFailureCode(failure) ?? (isDiskFull(failure, userDataDir) ? "disk_full" : undefined);
}

/** The failure itself. When the disk is full, one that tells the user to make room: an exit status doesn't say that. */
export function orDiskFull<Failure>(failure: Failure, userDataDir: string): Failure | DesktopStartupError {
  if (startupFailureCode(failure) || !isDiskFull(failure, userDataDir)) return failure;
  const message = "The disk is full. Make some room, then try again.";
  return new DesktopStartupError("disk_full", message, { cause: failure });
}

function isDiskFull(failure: unknown, folder: string): boolean {
  // The user's quota may be used up before the disk is full.
  if (failure instanceof Error && "code" in failure && /^(ENOSPC|EDQUOT)$/.test(String(failure.code)))
    return true;
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < FULL_BYTES;
  } catch {
    return false;
  }
}
