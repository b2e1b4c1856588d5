import {
  chmodSync,
  constants,
  copyFileSync,
  mkdirSync,
  readlinkSync,
  realpathSync,
  symlinkSync,
  utimesSync,
} from "node:fs";
import { posix } from "node:path";
import { bytewisePath, makePrivateDirectory, rawPath } from "../../common/files.ts";
import { type HomeEntry, isCopied } from "./source-home.ts";

/** Copies what was listed of a home to a new place, with its times and rights. */
export function copyHome(entries: readonly HomeEntry[], source: string, target: string): void {
  const [from, to] = [bytewisePath(realpathSync(source)), bytewisePath(target)];
  makePrivateDirectory(target);
  const copied = entries.filter(isCopied);
  for (const { path, status } of copied) {
    const [original, copy] = [rawPath(`${from}/${path}`), rawPath(`${to}/${path}`)];
    if (status.isSymbolicLink()) symlinkSync(rawPath(leadOut(from, path)), copy);
    else if (status.isDirectory()) mkdirSync(copy, { mode: 0o700 });
    else copyFileSync(original, copy, constants.COPYFILE_FICLONE);
  }
  // Folders come after what is in them: writing there changes a folder's time, and needs the right to write.
  for (const { path, status } of copied.reverse()) {
    if (status.isSymbolicLink()) continue;
    const copy = rawPath(`${to}/${path}`);
    utimesSync(copy, status.atime, status.mtime);
    if (status.isDirectory()) chmodSync(copy, status.mode);
  }
}

/**
 * The target for the copy of a link. A relative one that leads out of the home would lead elsewhere from the new place, so it
 * becomes absolute.
 */
function leadOut(home: string, path: string): string {
  const link = readlinkSync(rawPath(`${home}/${path}`), { encoding: "buffer" }).toString("latin1");
  const end = posix.resolve(posix.dirname(`${home}/${path}`), link);
  return end === home || end.startsWith(`${home}/`) ? link : end;
}
