/**
 * Where a process listens to hold a lock: only one can, and the system frees the address however its holder ends. On macOS only
 * ports are like that, so each name has a port there.
 */
import { createHash } from "node:crypto";

export function lockAddress(name) {
  if (process.platform === "win32") return { path: `\\\\.\\pipe\\${name}` };
  if (process.platform !== "darwin") return { path: `\0${name}` };
  // Below the ports that macOS hands out by itself.
  const number = createHash("sha256").update(name).digest().readUInt32BE();
  return { host: "127.0.0.1", port: 33_000 + (number % 16_000) };
}
