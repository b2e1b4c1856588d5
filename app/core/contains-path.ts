import { isAbsolute, relative, sep } from "node:path";

/** Whether a folder holds a path, or is it. Compares the texts alone: who minds links passes real paths. */
export function containsPath(folder: string, path: string): boolean {
  const way = relative(folder, path);
  // On Windows, the way to another drive is a whole path.
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
