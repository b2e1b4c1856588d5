/** Proves that the archive of a merge lies where it belongs, and that no link leads elsewhere. */
import type { Stats } from "node:fs";
import { lstat, realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { type DesktopProfilePaths, isRecoveryProfileId } from "../../core/profile-paths.ts";
import { resolvedPathsEqual } from "../../profile/recovery/resolved-paths.ts";
import type { DesktopProfileConsolidationResult } from "./consolidation-protocol.ts";

async function requirePlainEntry(
  path: string,
  label: string,
  isExpected: (status: Stats) => boolean,
): Promise<string> {
  const real = await lstat(path)
    .then((status) => (isExpected(status) ? realpath(path) : null))
    .catch(() => null);
  if (real === null) throw new Error(`Desktop profile consolidation returned an unsafe ${label}.`);
  return real;
}

/** The real path of a directory that is no link. */
export function requirePlainConsolidationDirectory(path: string, label: string): Promise<string> {
  return requirePlainEntry(path, label, (status) => status.isDirectory());
}

/** The real path of a file that is no link. */
export function requirePlainConsolidationFile(path: string, label: string): Promise<string> {
  return requirePlainEntry(path, label, (status) => status.isFile());
}

export async function validateDesktopProfileConsolidationPaths(
  result: DesktopProfileConsolidationResult,
  primary: DesktopProfilePaths,
): Promise<void> {
  if (!resolvedPathsEqual(result.primary_home, primary.home)) {
    throw new Error("Desktop profile consolidation returned a different primary home.");
  }
  // An older archive isn't needed any more, and may have been removed.
  const isFresh = result.outcome === "consolidated" || result.credential_adoption_status === "pending";
  const { backup_path: backup, receipt_path: receipt } = result;
  if (!isFresh || backup === null) return;
  if (receipt === null) throw new Error("Desktop profile consolidation omitted its receipt path.");
  const userData = dirname(primary.home);
  const root = join(userData, "backups", "profile-consolidation");
  const isExpected =
    isRecoveryProfileId(basename(backup)) &&
    resolvedPathsEqual(dirname(backup), root) &&
    resolvedPathsEqual(receipt, join(backup, "receipt.json"));
  if (!isExpected) throw new Error("Desktop profile consolidation returned an unexpected backup path.");
  const chain = [
    await requirePlainConsolidationDirectory(userData, "userData root"),
    await requirePlainConsolidationDirectory(dirname(root), "backup root"),
    await requirePlainConsolidationDirectory(root, "profile consolidation root"),
    await requirePlainConsolidationDirectory(backup, "profile consolidation backup"),
    await requirePlainConsolidationFile(receipt, "profile consolidation receipt"),
  ];
  if (!isNested(chain)) {
    throw new Error("Desktop profile consolidation backup escaped its trusted root.");
  }
}

/** Whether each entry lies directly in the one before it. */
export function isNested(chain: readonly string[]): boolean {
  return chain.every((path, index) => index === 0 || dirname(path) === chain[index - 1]);
}
