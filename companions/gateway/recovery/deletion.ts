/**
 * Deletes folders so that a deletion which is killed leaves nothing that passes for a profile: everything first gets another
 * name, and is deleted only then, keys before the rest.
 */
import { randomUUID } from "node:crypto";
import { lstatSync, readdirSync, renameSync, rmdirSync, unlinkSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import {
  bytewiseNamesIn,
  bytewisePath,
  exists,
  isDirectory,
  makePrivateDirectory,
  rawPath,
  replaceFile,
} from "../../common/files.ts";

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

/** Answers whether everything is gone. The rest is deleted also when something can't be. */
export function remove(path: string): boolean {
  for (const name of KEYS) if (isDirectory(path)) removeTree(bytewisePath(join(path, name)));
  // A program that is ending may still have written there.
  for (let tries = 0; tries < 3 && exists(path); tries++) removeTree(bytewisePath(path));
  return !exists(path);
}

/**
 * After the application's end nobody hears the answer. So what could not go gets its old name back, with the note by which
 * the next start knows that everything should have gone, and tells the user.
 */
export function leaveRest(aside: string, userData: string): void {
  // Nothing is left but the empty folder of a mounted disk, which can't be deleted.
  if (namesIn(aside).length === 0) return;
  // The application was started again, and has made a new folder there.
  if (aside !== userData && exists(userData)) return;
  renameSync(aside, userData);
  const notes = join(userData, "desktop-activation");
  makePrivateDirectory(notes);
  replaceFile(join(notes, "deleting.now"), String(process.pid));
}

/**
 * Deletes nothing behind a link or in a mounted folder. The system refuses to delete a mounted one with an error of its own, also
 * when it isn't empty.
 */
function removeTree(path: string): void {
  const raw = rawPath(path);
  try {
    if (!lstatSync(raw).isDirectory()) return unlinkSync(raw);
    try {
      return rmdirSync(raw);
    } catch (error) {
      if (!["ENOTEMPTY", "EEXIST"].includes((error as NodeJS.ErrnoException).code ?? "")) return;
    }
    for (const name of bytewiseNamesIn(path)) removeTree(`${path}/${name}`);
    rmdirSync(raw);
  } catch {
    // It is gone already, or can't be deleted. The others still can.
  }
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
