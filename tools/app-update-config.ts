import { releaseSettings } from "../app/update/release-settings.ts";

/**
 * What the native updater reads in the resources, as YAML; JSON is valid YAML. `publisherName` must be there, even when it is
 * empty: without it, the updater has no signature checked on Windows.
 */
export function appUpdateConfig(): string {
  const { publisherSubjectContains: publisher } = releaseSettings.windowsUpdateSigningPolicy;
  return JSON.stringify({
    updaterCacheDirName: "pellowmarsh-desktop-updater",
    publisherName: publisher ? [publisher] : [],
  });
}
