import { realpathSync } from "node:fs";
import { resolve } from "node:path";

/** Whether two paths name the same file or folder, links resolved. Never fails. */
export function resolvedPathsEqual(
  a: string,
  b: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const identity = (path: string) => {
    const real = realPath(path);
    return platform === "win32" ? real.toLowerCase() : real;
  };
  return identity(a) === identity(b);
}

function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path);
  }
}
