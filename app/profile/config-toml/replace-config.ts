import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "../../core/atomic-write-file.ts";
import type { DesktopProfilePaths } from "../../core/profile-paths.ts";
import { LAST_CONFIG_FILE } from "../recovery/startup-preflight.ts";

/**
 * Replaces `config.toml` alone, for which the engine has no command. The caller sees to it that no gateway runs. The copy from
 * which the engine repairs a damaged file is replaced, too: otherwise a repair would undo the change.
 */
export async function replaceDesktopConfig(
  { home }: Pick<DesktopProfilePaths, "home">,
  text: string,
): Promise<void> {
  await atomicWriteFile(join(home, "config.toml"), text, 0o600);
  await mkdir(join(home, "state"), { recursive: true });
  await atomicWriteFile(join(home, LAST_CONFIG_FILE), text, 0o600);
}
