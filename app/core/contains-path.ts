import { isAbsolute, relative, sep } from "node:path";

/** Whether a path lies in a folder, or is the folder itself. Compares only the texts: where links matter, pass real paths. */
export function containsPath(folder: string, path: string): boolean {
  const way = relative(folder, path);
  // On Windows, the way to another drive is a whole path.
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
