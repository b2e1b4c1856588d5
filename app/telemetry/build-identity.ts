/**
 * Names the source that an application run from a checkout comes from. Reads a few small files and runs nothing; any doubt
 * gives no commit.
 */
import { lstatSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { MetadataFiles } from "../profile/recovery/metadata-files.ts";
import { isSafeTelemetryVersion } from "./value-forms.ts";

const COMMIT_ID = /^[0-9a-f]{40}$/;
const MAX_METADATA_BYTES = 4096;
const MAX_PACKED_REFS_BYTES = 2 * 1024 * 1024;

function read(path: string, maximumBytes = MAX_METADATA_BYTES): string {
  return new MetadataFiles().readText(path, maximumBytes);
}

function isRealDirectory(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
}

/** In a linked worktree, ".git" is a file that names the folder. */
function resolveGitDirectory(path: string): string | null {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (status?.isDirectory()) return path;
  const named = status?.isFile() ? /^gitdir: (.+)$/.exec(read(path).trim())?.[1] : undefined;
  const directory = named && resolve(dirname(path), named.trim());
  return directory && isRealDirectory(directory) ? directory : null;
}

/** Linked worktrees share the refs of another folder. */
function resolveRefsRoot(gitDirectory: string): string {
  try {
    const common = resolve(gitDirectory, read(join(gitDirectory, "commondir")).trim());
    return isRealDirectory(common) ? common : gitDirectory;
  } catch {
    return gitDirectory;
  }
}

function readLooseRef(path: string): string | null {
  try {
    const commit = read(path).trim();
    return COMMIT_ID.test(commit) ? commit : null;
  } catch {
    // After refs have been packed, there is no such file.
    return null;
  }
}

function readPackedRef(path: string, name: string): string | null {
  const line = read(path, MAX_PACKED_REFS_BYTES)
    .split(/\r?\n/)
    .find((text) => !/^[#^]/.test(text) && text.slice(text.indexOf(" ") + 1) === name);
  const commit = line?.slice(0, line.indexOf(" ")) ?? "";
  return COMMIT_ID.test(commit) ? commit : null;
}

/** The checkout's commit. Never fails. */
export function readSourceCommitId(checkoutRoot: string): string | null {
  try {
    const isCheckout =
      isRealDirectory(checkoutRoot) &&
      lstatSync(join(checkoutRoot, "pyproject.toml")).isFile() &&
      isRealDirectory(join(checkoutRoot, "src/pellowmarsh"));
    const gitDirectory = isCheckout ? resolveGitDirectory(join(checkoutRoot, ".git")) : null;
    if (!gitDirectory) return null;
    const head = read(join(gitDirectory, "HEAD")).trim();
    if (COMMIT_ID.test(head)) return head;
    const name = /^ref: (refs\/.+)$/.exec(head)?.[1]?.trim() ?? "";
    const parts = name.split("/");
    if (name.includes("\\") || parts.some((part) => ["", ".", ".."].includes(part))) return null;
    const refsRoot = resolveRefsRoot(gitDirectory);
    return readLooseRef(join(refsRoot, ...parts)) ?? readPackedRef(join(refsRoot, "packed-refs"), name);
  } catch {
    return null;
  }
}

/** The version with its commit, as long as that is still a version that an event may carry. */
export function sourceTelemetryVersion(version: string, commit: string | null): string {
  const candidate = `${version}+source.${commit}`;
  return commit !== null && isSafeTelemetryVersion(candidate) ? candidate : version;
}
