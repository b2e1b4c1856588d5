/**
 * Telemetry's own small files. Nothing is read, made or replaced through a link, and a reader finds a whole text or none.
 * All of it is synchronous: a process that is about to crash gets no second turn.
 */
import {
  chmodSync,
  closeSync,
  constants,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
} from "node:fs";
import { dirname } from "node:path";
import { createPrivateFile } from "../core/create-private-file.ts";

/** Something else stands where telemetry keeps a file or a folder. It is left alone. */
export class UnsafePathError extends Error {}

export function requireRealDirectory(path: string, name = "Telemetry directory"): void {
  if (!lstatSync(path).isDirectory()) throw new UnsafePathError(`${name} is not a real directory.`);
}

/** Makes a folder that only its owner may enter; parents too. */
export function claimPrivateDirectory(path: string, name?: string): void {
  if (!lstatSync(path, { throwIfNoEntry: false })) mkdirSync(path, { recursive: true, mode: 0o700 });
  requireRealDirectory(path, name);
  try {
    chmodSync(path, 0o700);
  } catch {
    // Some file systems know no such rights.
  }
}

/** Puts names and removals on the disk, where the system can do that for a folder. */
export function syncDirectoryBestEffort(path: string): void {
  try {
    const directory = openSync(path, "r");
    try {
      fsyncSync(directory);
    } finally {
      closeSync(directory);
    }
  } catch {
    // See above.
  }
}

/** Fails unless there is a plain file, or nothing. */
export function requireReplaceable(path: string, name = "Telemetry file"): void {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (status && !status.isFile()) throw new UnsafePathError(`${name} is not a regular file.`);
}

/**
 * Replaces a file whole, by way of a temporary one beside it. Once the text is on the disk, it asks `isStillAllowed`. If that
 * says no, it changes nothing, and answers false.
 */
export function replacePrivateFile(
  path: string,
  temporary: string,
  data: string | Uint8Array,
  isStillAllowed = () => true,
): boolean {
  requireReplaceable(path);
  createPrivateFile(temporary, data);
  let isReplaced = false;
  try {
    if (!isStillAllowed()) return false;
    renameSync(temporary, path);
    isReplaced = true;
  } finally {
    if (!isReplaced) rmSync(temporary, { force: true });
  }
  syncDirectoryBestEffort(dirname(path));
  return true;
}

/** What a small file holds: undefined when there is none, null when it is a link, too large or no JSON. */
export function readSmallJson(path: string, maximumBytes: number): unknown {
  try {
    const status = lstatSync(path, { throwIfNoEntry: false });
    if (!status) return undefined;
    // Opening a pipe would wait for its other end.
    if (!status.isFile() || status.size > maximumBytes) return null;
    const file = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
    try {
      const bytes = readFileSync(file);
      return bytes.length > maximumBytes ? null : JSON.parse(bytes.toString("utf8"));
    } finally {
      closeSync(file);
    }
  } catch {
    return null;
  }
}
