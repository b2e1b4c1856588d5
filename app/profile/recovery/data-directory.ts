import { homedir } from "node:os";
import { posix, win32 } from "node:path";

/** The runtime and this program don't agree whether these are white space. */
const DISPUTED_SPACES = "\u001c\u001d\u001e\u001f\u0085\ufeff";

export interface PathSystem {
  readonly platform: NodeJS.Platform;
  readonly homeDir: string;
}

/**
 * Where a `state_dir` or `workspace_dir` of `config.toml` points, or null when the runtime might understand the value
 * differently.
 */
export function configuredDesktopDataDirectory(
  home: string,
  value: unknown,
  fallback: string,
  { platform, homeDir }: PathSystem = { platform: process.platform, homeDir: homedir() },
): string | null {
  const isWindows = platform === "win32";
  const path = isWindows ? win32 : posix;
  if (value === undefined) return path.join(home, fallback);
  if (typeof value !== "string") return null;
  if ([...DISPUTED_SPACES].some((space) => value.includes(space))) return null;
  if (!value.trim()) return path.join(home, fallback);
  if (value.includes("\0")) return null;
  if (!isWindows && (value.startsWith("//") || value.split("/").includes(".."))) return null;
  if (value === "~") return path.resolve(homeDir);
  if (value.startsWith("~/") || (isWindows && value.startsWith("~\\"))) {
    return path.join(homeDir, value.slice(2));
  }
  if (value.startsWith("~")) return null;
  const isRelativeToDrive = /^[A-Za-z]:(?![\\/])/.test(value);
  const isRootedWithoutDrive = /^[\\/](?![\\/])/.test(value);
  if (isWindows && (isRelativeToDrive || isRootedWithoutDrive)) return null;
  return path.resolve(home, value);
}
