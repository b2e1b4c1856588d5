import { existsSync, lstatSync, readdirSync, readFileSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecoveryProfileId, recoveryProfilePaths } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";

const UNUSED_FILE = "desktop-credential.unused.json";

/**
 * Puts the credentials of the older profiles aside that still wait to be merged. A merge takes no settings from a profile without
 * one: so a user who has just deleted their settings gets no old ones instead.
 */
export function setWaitingCredentialsAside(userDataDir: string): void {
  setCredentialsAside(userDataDir);
  // A merge that was interrupted has moved some of them already, and a later start goes on with it.
  const backups = join(userDataDir, "backups");
  if (!isRealFolder(backups)) return;
  const merges = join(backups, "profile-consolidation");
  for (const name of namesIn(merges)) {
    const merge = join(merges, name);
    if (isRecoveryProfileId(name) && isRealFolder(merge) && !isSettled(merge)) setCredentialsAside(merge);
  }
}

/** Whether this archived credential was put aside. */
export function isSetAside(credentialPath: string | null): boolean {
  if (credentialPath === null || existsSync(credentialPath)) return false;
  return existsSync(join(dirname(credentialPath), UNUSED_FILE));
}

/** For the older profiles that lie in this folder. */
function setCredentialsAside(folder: string): void {
  for (const name of namesIn(join(folder, "recovery-profiles"))) {
    if (!isRecoveryProfileId(name)) continue;
    const { credentialPath } = recoveryProfilePaths(folder, name);
    const isThere = lstatSync(credentialPath, { throwIfNoEntry: false }) !== undefined;
    // What lies behind a link is no profile of ours.
    if (!isThere || !isRealFolder(dirname(credentialPath))) continue;
    renameSync(credentialPath, join(dirname(credentialPath), UNUSED_FILE));
  }
}

/** Whether nobody takes anything over from this merge any more. */
function isSettled(merge: string): boolean {
  try {
    const receipt = recordOf(JSON.parse(readFileSync(join(merge, "receipt.json"), "utf8")));
    return ["complete", "not_required"].includes(String(receipt?.credential_adoption_status));
  } catch {
    return false;
  }
}

function namesIn(folder: string): string[] {
  return isRealFolder(folder) ? readdirSync(folder) : [];
}

function isRealFolder(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
