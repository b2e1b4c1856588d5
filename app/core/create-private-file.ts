import { closeSync, fsyncSync, openSync, rmSync, writeFileSync } from "node:fs";

/** Makes a private file that is not there yet. It is whole on disk, or gone again. */
export function createPrivateFile(path: string, data: string | Uint8Array): void {
  const file = openSync(path, "wx", 0o600);
  try {
    try {
      writeFileSync(file, data);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
  } catch (error) {
    // An empty file would be taken for a damaged one from now on.
    rmSync(path, { force: true });
    throw error;
  }
}
