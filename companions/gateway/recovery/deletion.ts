/**
 * Deletes folders so that a deletion which is killed leaves nothing that passes for a profile: everything first gets
 * another name, and only then goes, what holds keys before the rest.
 */
import { randomUUID } from "node:crypto";
import { readdirSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { exists, isDirectory } from "../../common/files.ts";

const ASIDE = /^\.deleted-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}-(.+)$/;
/** Where keys lie, seen from the user-data folder and from the profile's home. */
const KEYS = ["desktop-credential.json", "desktop-account", join("pellowmarsh", "desktop-account")];

/** Answers the new path, or the old one where the file system allows no other name, as for a mounted disk. */
export function putAside(path: string): string {
  const aside = join(dirname(path), `.deleted-${randomUUID()}-${basename(path)}`);
  try {
    renameSync(path, aside);
    return aside;
  } catch {
    return path;
  }
}

/** Never through a link. Answers whether it is gone. */
export function remove(path: string): boolean {
  const options = { recursive: true, force: true, maxRetries: 3 };
  try {
    if (isDirectory(path)) for (const name of KEYS) rmSync(join(path, name), options);
    rmSync(path, options);
  } catch {
    // What is left is told by the answer.
  }
  return !exists(path);
}

/** Empty for a folder that may not be listed, as the one above the user-data folder: that is no reason to stop. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Removes what a killed deletion has left, in the user-data folder and beside it. */
export function removeLeftovers(userData: string): void {
  const removeIn = (folder: string, isOurs: (name: string) => boolean) => {
    for (const name of namesIn(folder)) {
      const original = ASIDE.exec(name)?.[1];
      if (original !== undefined && isOurs(original)) remove(join(folder, name));
    }
  };
  removeIn(userData, () => true);
  removeIn(dirname(userData), (original) => original === basename(userData));
}
