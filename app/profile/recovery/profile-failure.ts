import { statfsSync } from "node:fs";
import type { StartupFailureCode } from "../../core/boot-state.ts";
import { startupFailureCode } from "../../core/startup-error.ts";

/** Less than that holds no profile's next change. */
const FULL_BYTES = 256 * 1024;

/** Why the profile could not be changed, where that can be told apart. A full disk shows at the disk: no engine tells of it. */
export function profileFailureCode(failure: unknown, userDataDir: string): StartupFailureCode | undefined {
  return startupFailureCode(failure) ?? (isDiskFull(failure, userDataDir) ? "disk_full" : undefined);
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
