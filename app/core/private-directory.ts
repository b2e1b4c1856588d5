import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";

/**
 * A real directory of this user into which nobody else can look or write. Several users may share the directory for temporary
 * files: another user's entry with our name holds nothing of ours, and may be a link to anywhere.
 */
export async function isPrivateDirectory(path: string): Promise<boolean> {
  // On Windows, every user has a temporary directory of their own.
  if (process.platform === "win32") return true;
  const status = await lstat(path).catch(() => null);
  return status?.isDirectory() === true && status.uid === process.getuid?.() && (status.mode & 0o077) === 0;
}

/** The private directories in `parent` that have one of our names, also those that earlier runs have left. Never fails. */
export async function privateDirectoriesIn(
  parent: string,
  isOurs: (name: string) => boolean,
): Promise<string[]> {
  const names = await readdir(parent).catch(() => []);
  const paths = names.filter(isOurs).map((name) => join(parent, name));
  const arePrivate = await Promise.all(paths.map(isPrivateDirectory));
  return paths.filter((_, index) => arePrivate[index]);
}
