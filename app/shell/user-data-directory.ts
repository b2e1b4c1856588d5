import { mkdirSync } from "node:fs";
import { resolve } from "node:path";
import { channelUserDataPath } from "../core/profile-paths.ts";
import type { Platform } from "../platform/platform.ts";

/**
 * Gives each release channel its own user-data directory, before anything is written. When it cannot be made, the
 * application ends: it must never touch the profile of another channel.
 */
export function chooseUserDataDirectory({ application, dialogs }: Platform): void {
  const path = channelUserDataPath(application.userDataDir, application.version);
  if (path === resolve(application.userDataDir)) return;
  try {
    mkdirSync(path, { recursive: true });
  } catch (error) {
    dialogs.showErrorBox(
      "Pellowmarsh cannot start",
      `The folder for its data could not be created. Check the disk and its permissions, then start again.\n\n${(error as Error).message}`,
    );
    application.exitNow(1);
  }
  application.setUserDataDir(path);
}
