import type { DesktopProfilePaths, DesktopProfiles } from "../../core/profile-paths.ts";
import { type DesktopCredential, parseDesktopCredential } from "../credential/desktop-credential.ts";
import { readOptionalDesktopText } from "../read-optional-text.ts";

/** Both files as a save finds them; null where there is none. */
export interface SavedSettings {
  readonly profile: DesktopProfilePaths;
  readonly config: string | null;
  readonly credentialText: string | null;
  readonly credential: DesktopCredential | null;
}

export async function readSavedSettings(
  profiles: Pick<DesktopProfiles, "active" | "configPath" | "credentialPath">,
): Promise<SavedSettings> {
  const { active: profile, configPath, credentialPath } = profiles;
  const credentialText = await readOptionalDesktopText(credentialPath);
  const config = await readOptionalDesktopText(configPath);
  const credential = credentialText === null ? null : parseDesktopCredential(credentialText);
  return { profile, config, credentialText, credential };
}

/** An imported profile's own file isn't made anew for a save: a new one would lack what only that file has said. */
export function importedConfigMissingError(): Error {
  return new Error("The imported profile config.toml is missing; recover the profile first.");
}
