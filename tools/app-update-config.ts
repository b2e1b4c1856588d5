import { releaseSettings } from "../app/update/release-settings.ts";

/**
 * What the native updater reads in the resources, as YAML, which JSON is. Without `publisherName`, also an empty one, it asks
 * nobody about signatures on Windows.
 */
export function appUpdateConfig(): string {
  const { publisherSubjectContains: publisher } = releaseSettings.windowsUpdateSigningPolicy;
  return JSON.stringify({
    updaterCacheDirName: "pellowmarsh-desktop-updater",
    publisherName: publisher ? [publisher] : [],
  });
}
