import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Builds first, because the tests start what the build has made. They share a temporary folder, which is deleted after them. */
export default async function setup(): Promise<() => Promise<void>> {
  if (!process.env.PELLOWMARSH_BUILT) {
    const { buildAll } = await import("../tools/build.mjs");
    await buildAll();
  }
  const folder = temporaryFolder();
  mkdirSync(folder, { mode: 0o700 });
  process.env[process.platform === "win32" ? "TEMP" : "TMPDIR"] = folder;
  return () => rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
}

/**
 * The path has no capital letters, because it loses them where a test pretends to be on Windows. And it is short: browsers put
 * sockets deep inside, and the whole path of a socket may have only some hundred characters.
 */
function temporaryFolder(): string {
  return join(existsSync("/tmp") ? "/tmp" : tmpdir(), `pellowmarsh${randomBytes(4).toString("hex")}`);
}
