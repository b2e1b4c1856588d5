/** Files that belong to nobody but the user. Whatever another user could have placed or read is refused. */
import { closeSync, constants, fstatSync, lstatSync, openSync, readFileSync, type Stats } from "node:fs";

export function hasCode(error: unknown, code: string): boolean {
  return error instanceof Error && "code" in error && error.code === code;
}

/** Whether only the user can get at it. Windows has no such owners and rights: a folder in the user's home is private. */
export function isPrivate(stats: Stats, platform: NodeJS.Platform): boolean {
  if (stats.isFile() && stats.nlink !== 1) return false;
  return platform === "win32" || (stats.uid === process.getuid?.() && (stats.mode & 0o077) === 0);
}

/** Its own status, not that of what a link names; null when nothing is there. */
export function statusOf(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch (error) {
    if (hasCode(error, "ENOENT")) return null;
    throw error;
  }
}

/** Reads a private file; null when nothing is there. `refusal` makes the failure for one that is not private. */
export function readPrivateFile(
  path: string,
  platform: NodeJS.Platform,
  refusal: () => Error,
): Buffer | null {
  const before = statusOf(path);
  if (!before) return null;
  // Opening a pipe would wait for its other end.
  if (!before.isFile()) throw refusal();
  let file: number;
  try {
    // Windows knows no such flag; there the status of the path has to do.
    file = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  } catch (error) {
    if (hasCode(error, "ENOENT")) return null;
    throw hasCode(error, "ELOOP") ? refusal() : error;
  }
  try {
    const stats = fstatSync(file);
    if (!stats.isFile() || !isPrivate(stats, platform)) throw refusal();
    return readFileSync(file);
  } finally {
    closeSync(file);
  }
}
