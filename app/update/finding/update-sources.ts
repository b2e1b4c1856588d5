import type { ReleaseSettings } from "../release-settings.ts";
import type { UpdateSource } from "../update-snapshot.ts";
import type { UpdateCandidate } from "./update-channel.ts";

type ReleaseRoots = Pick<ReleaseSettings, "updateOssReleaseRoot" | "updateGithubReleaseRoot">;

export function alternateDesktopUpdateSource(source: UpdateSource): UpdateSource {
  return source === "oss" ? "github" : "oss";
}

/** Where the files of a release lie. */
export function updateFeedBaseUrl(
  { tag }: Pick<UpdateCandidate, "tag">,
  source: UpdateSource,
  roots: ReleaseRoots,
): string {
  return `${source === "oss" ? roots.updateOssReleaseRoot : roots.updateGithubReleaseRoot}/${tag}`;
}

/** Where one file of a release lies. */
export function updateAssetUrl(
  candidate: Pick<UpdateCandidate, "tag">,
  source: UpdateSource,
  asset: string,
  roots: ReleaseRoots,
): string {
  return `${updateFeedBaseUrl(candidate, source, roots)}/${encodeURIComponent(asset)}`;
}

const WORDS = new Map<string | undefined, UpdateSource>([
  ["oss", "oss"],
  ["china", "oss"],
  ["github", "github"],
  ["global", "github"],
]);

/**
 * Both sources, the better one first: the one that a variable names, else the one that worked last, else the one nearer to the
 * user.
 */
export function orderedUpdateSources(
  localeTags: readonly string[],
  lastSuccessful: UpdateSource | null,
  override: string | undefined,
): readonly [UpdateSource, UpdateSource] {
  const wanted = WORDS.get(override?.trim().toLowerCase());
  const first = wanted ?? lastSuccessful ?? (localeTags.some(speaksOfChina) ? "oss" : "github");
  return [first, alternateDesktopUpdateSource(first)];
}

function speaksOfChina(tag: string): boolean {
  try {
    const { language, region, script } = new Intl.Locale(tag.trim().replaceAll("_", "-"));
    return region === "CN" || (language === "zh" && region === undefined && script !== "Hant");
  } catch {
    // A system may name a locale in a way of its own, for example with an encoding.
    return false;
  }
}
