import { statfsSync } from "node:fs";
import type { StartupFailureCode } from "../../core/boot-state.ts";
import { DesktopStartupError, startupFailureCode } from "../../core/startup-error.ts";

/** Less than that holds no profile's next change. */
const FULL_BYTES = 256 * 1024;

/** Why the profile could not be changed, where that can be told apart. A full disk shows at the disk: no engine tells of it. */
export function profileFailureCode(failure: unknown, userDataDir: string): StartupFailureCode | undefined {
  return startupFailureCode(failure) ?? (isDiskFull(failure, userDataDir) ? "disk_full" : undefined);
}

/** The failure, or what the user can do about it when the disk is full: nobody learns that from an exit status. */
export function orDiskFull<Failure>(failure: Failure, userDataDir: string): Failure | DesktopStartupError {
  if (startupFailureCode(failure) || !isDiskFull(failure, userDataDir)) return failure;
  const message = "The disk is full. Make some room, then try again.";
  return new DesktopStartupError("disk_full", message, { cause: failure });
}

function isDiskFull(failure: unknown, folder: string): boolean {
  // The user's share of it may be used up before the disk is.
  if (failure instanceof Error && "code" in failure && /^(ENOSPC|EDQUOT)$/.test(String(failure.code)))
    return true;
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < FULL_BYTES;
  } catch {
    return false;
  }
}
