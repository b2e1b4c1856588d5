import { open, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { orDiskFull } from "../recovery/profile-failure.ts";

/** What a save writes at most, with the copies that it keeps. */
const TRIAL_BYTES = 64 * 1024;

/**
 * Fails in words when nothing can be written beside `config.toml`. Asked before a gateway is stopped for a save: it would
 * not start again there either.
 */
export async function assertRoomForChanges(configPath: string): Promise<void> {
  const home = dirname(configPath);
  // One name for all, so that a crash leaves one file at most.
  const trial = join(home, ".pellowmarsh-write-trial");
  try {
    const file = await open(trial, "w", 0o600);
    try {
      await file.writeFile(Buffer.alloc(TRIAL_BYTES));
      // Some disks refuse only then.
      await file.sync();
    } finally {
      await file.close();
    }
  } catch (failure) {
    const told = orDiskFull(failure, home);
    if (told !== failure) throw told;
    const message =
      "Pellowmarsh can't write to its folder. Check the disk and your rights there, then try again.";
    throw new Error(message, { cause: failure });
  } finally {
    await rm(trial, { force: true }).catch(() => {});
  }
}
