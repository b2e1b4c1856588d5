import { releaseSettings } from "../app/update/release-settings.ts";

/**
 * What the native updater reads in the resources, as YAML, which JSON is. Without `publisherName` it looks at no signature on
 * Windows; an empty list lets nobody pass.
 */
export function appUpdateConfig(): string {
  const { publisherSubjectContains: publisher } = releaseSettings.windowsUpdateSigningPolicy;
  return JSON.stringify({
    updaterCacheDirName: "pellowmarsh-desktop-updater",
    publisherName: publisher ? [publisher] : [],
  });
}
