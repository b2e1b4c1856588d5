import { mkdirSync } from "node:fs";
import { resolve } from "node:path";
import { channelUserDataPath } from "../core/profile-paths.ts";
import type { Platform } from "../platform/platform.ts";

/**
 * Gives each release channel its own user-data directory, before anything is written. Answers false when it cannot be
 * made: the application then says so and ends, for it must never touch the profile of another channel.
 */
export function chooseUserDataDirectory({ application, dialogs }: Platform): boolean {
  const path = channelUserDataPath(application.userDataDir, application.version);
  if (path === resolve(application.userDataDir)) return true;
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 });
  } catch (error) {
    const text = `The folder for its data could not be created. Check the disk and its permissions, then start again.\n\n${(error as Error).message}`;
    const end = () => application.exitNow(1);
    dialogs.showErrorBox("Pellowmarsh cannot start", text).then(end, end);
    return false;
  }
  application.setUserDataDir(path);
  return true;
}
