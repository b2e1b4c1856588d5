import { lstatSync, readdirSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecoveryProfileId, recoveryProfilePaths } from "../../core/profile-paths.ts";

/**
 * Puts the credentials of the older profiles aside that still wait to be merged. A merge takes no settings from a profile
 * without one: whoever has just given up their own gets no old ones instead.
 */
export function setWaitingCredentialsAside(userDataDir: string): void {
  for (const name of namesIn(join(userDataDir, "recovery-profiles"))) {
    if (!isRecoveryProfileId(name)) continue;
    const { credentialPath } = recoveryProfilePaths(userDataDir, name);
    const isThere = lstatSync(credentialPath, { throwIfNoEntry: false }) !== undefined;
    // What lies behind a link is no profile of ours.
    if (!isThere || !lstatSync(dirname(credentialPath)).isDirectory()) continue;
    renameSync(credentialPath, join(dirname(credentialPath), "desktop-credential.unused.json"));
  }
}

function namesIn(folder: string): string[] {
  const isRealFolder = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() ?? false;
  return isRealFolder ? readdirSync(folder) : [];
}
