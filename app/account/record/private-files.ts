/** Files that belong to the user alone. One that another user could have placed is refused. */
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  openSync,
  readFileSync,
  type Stats,
} from "node:fs";

export function hasCode(error: unknown, code: string): boolean {
  return error instanceof Error && "code" in error && error.code === code;
}

/**
 * Whether only the user can get at an open file or folder. One that came back from an archive, a stick or a cloud folder may be
 * open to others: then this takes their rights away. Windows has no such owners and rights: a folder in the user's home is
 * private.
 */
function makePrivate(file: number, platform: NodeJS.Platform): boolean {
  const stats = fstatSync(file);
  if (stats.isFile() && stats.nlink !== 1) return false;
  if (platform === "win32") return true;
  if (stats.uid !== process.getuid?.()) return false;
  if (isClosed(stats)) return true;
  try {
    fchmodSync(file, stats.isDirectory() ? 0o700 : 0o600);
  } catch {
    // Not every file system knows rights.
  }
  return isClosed(fstatSync(file));
}

function isClosed({ mode }: Stats): boolean {
  return (mode & 0o077) === 0;
}

/** The same for a folder. A link to a folder is refused. */
export function makeFolderPrivate(path: string, platform: NodeJS.Platform): boolean {
  if (!statusOf(path)?.isDirectory()) return false;
  // Windows opens no folders.
  if (platform === "win32") return true;
  const folder = openSync(path, constants.O_RDONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW);
  try {
    return makePrivate(folder, platform);
  } finally {
    closeSync(folder);
  }
}

/** The status of the path itself, also when it is a link; null when nothing is there. */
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
    if (!fstatSync(file).isFile() || !makePrivate(file, platform)) throw refusal();
    return readFileSync(file);
  } finally {
    closeSync(file);
  }
}
