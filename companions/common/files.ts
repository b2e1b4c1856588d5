/** Writes private files: whole or not at all, and onto the disk before the next step relies on them. */
import {
  chmodSync,
  closeSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from "node:fs";
import { dirname } from "node:path";

export function isMissing(error: unknown): boolean {
  return error instanceof Error && "code" in error && (error.code === "ENOENT" || error.code === "ENOTDIR");
}

/** The file's bytes; null when it does not exist. */
export function readOptional(path: string): Buffer | null {
  try {
    return readFileSync(path);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Whether something lies at the path, also a link to nowhere. */
export function exists(path: string): boolean {
  try {
    lstatSync(path);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

export function isDirectory(path: string): boolean {
  try {
    return lstatSync(path).isDirectory();
  } catch {
    return false;
  }
}

/**
 * A path as the disk knows it, with one character for each byte: not every name is text. A name that is appended must have this
 * form too, and `rawPath` makes a path of it again.
 */
export function bytewisePath(path: string): string {
  return Buffer.from(path).toString("latin1");
}

export function rawPath(bytewise: string): Buffer {
  return Buffer.from(bytewise, "latin1");
}

export function bytewiseNamesIn(bytewiseFolder: string): string[] {
  return readdirSync(rawPath(bytewiseFolder), { encoding: "buffer" }).map((name) => name.toString("latin1"));
}

/** Makes a directory that only its owner may enter; parents too. */
export function makePrivateDirectory(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
}

/** On Windows folders can't be flushed. */
export function flushDirectory(path: string): void {
  if (process.platform === "win32") return;
  const handle = openSync(path, "r");
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

/** Writes a new file of mode 0600 in place of whatever lies there, and flushes it. */
export function writeFlushed(path: string, data: string | Uint8Array): void {
  rmSync(path, { force: true });
  const handle = openSync(path, "wx", 0o600);
  try {
    const bytes = Buffer.from(data);
    for (let written = 0; written < bytes.length; ) written += writeSync(handle, bytes, written);
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

/** Replaces a file by rename: a reader, or a crash, finds the old text or the new one. */
export function replaceFile(path: string, data: string | Uint8Array): void {
  const temporary = `${path}.${process.pid}.tmp`;
  try {
    writeFlushed(temporary, data);
    renameSync(temporary, path);
    flushDirectory(dirname(path));
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Makes a directory private even when it was there before with a wider mode. */
export function claimPrivateDirectory(path: string): void {
  makePrivateDirectory(path);
  chmodSync(path, 0o700);
}
