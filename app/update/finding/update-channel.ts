/*
 * Turns what a release source sends into a manifest of one fixed shape, and picks from it the
 * release that the running version may move on to. A mirror's JSON is checked field by field,
 * while the code host's list of releases is filtered down to its best entry and rewritten as the
 * same kind of manifest. Both paths compute names, page and files from the parsed tag, so a
 * manifest's own words are compared with computed ones. The last step validates the document
 * again, whichever path it took, and adds the files of one platform. No state is kept between
 * calls.
 */
import { recordOf } from "../../core/record.ts";
import type { ReleaseSettings } from "../release-settings.ts";
import { UpdateChannelError } from "../update-errors.ts";
import {
  canonicalApplicationVersion,
  canonicalReleaseTag,
  isForwardVersion,
  type ParsedReleaseTag,
  parsePellowmarshReleaseTag,
  releaseOutranks,
} from "./release-version.ts";

export type UpdatePlatform = "darwin-arm64" | "win32-x64";

interface PlatformFiles {
  readonly feed: string;
  readonly installer: string;
  /**
   * platformFilesOf names an archive for darwin-arm64 and none for win32-x64.
   */
  readonly archive?: string;
}

interface ReleaseNames {
  readonly tag: string;
  readonly version: string;
  readonly baseVersion: string;
  readonly prerelease: boolean;
  /** The page of the release. */
  readonly releaseUrl: string;
}

/** What a channel offers: its newest release. */
export interface UpdateChannelManifest extends ReleaseNames {
  readonly schemaVersion: 1;
  readonly publishedAt: string;
  /**
   * The name of the checksum file, not a checksum. Validation accepts no other value than
   * CHECKSUMS.
   */
  readonly sha256sums: string;
  readonly platforms: Readonly<Record<UpdatePlatform, PlatformFiles>>;
}

/** The release that this installation can move on to. */
export interface UpdateCandidate extends ReleaseNames, PlatformFiles {}

type PageRoots = Pick<ReleaseSettings, "updateGithubReleasePageRoot" | "legacyV1ReleasePageRoot">;

export const CHECKSUMS = "SHA256SUMS";

const invalid = (message: string) => new UpdateChannelError("manifest_invalid", message);
/**
 * A value of another type becomes an empty string, so fields of an unknown document can be passed
 * in without a type check first.
 */
const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/** Where the channel of the running version lies below a mirror's root. */
export function updateChannelManifestUrl({ base, rc }: ParsedReleaseTag, root: string): string {
  // A version with an rc follows the channel of its own base: base 2.5.0 leads to
  // channels/preview/2.5.0.json, while a null rc leads to channels/stable.json.
  const path = rc === null ? "stable.json" : `preview/${base}.json`;
  // The root may end in slashes. Without this they would double up with the one before "channels".
  return `${root.replace(/\/+$/, "")}/channels/${path}`;
}

/** How a release is called everywhere. */
export function releaseNames(
  release: ParsedReleaseTag,
  { updateGithubReleasePageRoot }: PageRoots,
): ReleaseNames {
  // Built from the parsed parts and not from the text they came from. This lets the validation
  // tell the canonical spelling from another one that also parses.
  const tag = canonicalReleaseTag(release);
  return {
    tag,
    version: canonicalApplicationVersion(release),
    baseVersion: release.base,
    prerelease: release.rc !== null,
    releaseUrl: `${updateGithubReleasePageRoot}/${tag}`,
  };
}

export function windowsInstallerName(version: string): string {
  return `Pellowmarsh-${version}-win-x64.exe`;
}

/**
 * The one place that decides how release files are called. The manifest check, the completeness
 * check of the inventory and windowsCandidate all depend on it, so a changed name here makes
 * releases with the former names fail both checks. For 2.5.0 the Windows installer is
 * Pellowmarsh-2.5.0-win-x64.exe; the feeds carry no version.
 */
function platformFilesOf(version: string) {
  return {
    "darwin-arm64": {
      feed: "latest-mac.yml",
      archive: `Pellowmarsh-${version}-mac-arm64.zip`,
      installer: `Pellowmarsh-${version}-mac-arm64.dmg`,
    },
    "win32-x64": { feed: "latest.yml", installer: windowsInstallerName(version) },
  };
}

/** The release of a Windows installer that lies on this computer. */
export function windowsCandidate(
  { tag, version }: Pick<UpdateCandidate, "tag" | "version">,
  { updateGithubReleasePageRoot }: PageRoots,
): UpdateCandidate {
  // Nothing is validated here. "2.5.0" has no second part and is no prerelease; "2.5.0-rc.1" gives
  // the base 2.5.0 and a prerelease.
  const [baseVersion = version, candidate] = version.split("-");
  return {
    tag,
    version,
    baseVersion,
    prerelease: candidate !== undefined,
    releaseUrl: `${updateGithubReleasePageRoot}/${tag}`,
    ...platformFilesOf(version)["win32-x64"],
  };
}

/** Reads a manifest that anybody may have written. */
export function validateUpdateChannelManifest(document: unknown, pages: PageRoots): UpdateChannelManifest {
  const manifest = recordOf(document);
  if (!manifest) throw invalid("channel manifest must be an object");
  // A strict comparison: the text "1" is refused like any other schema.
  if (manifest.schemaVersion !== 1) throw invalid("unsupported channel manifest schemaVersion");

  const tag = trimmed(manifest.tag);
  const version = trimmed(manifest.version);
  const release = parsePellowmarshReleaseTag(tag);
  const versioned = parsePellowmarshReleaseTag(version);
  // When the version doesn't parse, the comparison of the bases already differs, so versioned.rc
  // is not read from a missing value.
  if (!release || release.base !== versioned?.base || release.rc !== versioned.rc) {
    throw invalid("channel manifest tag and version disagree");
  }
  const names = releaseNames(release, pages);
  // Agreement of the parsed parts isn't enough, because the tag goes into addresses and the
  // version into file names as text. The spelling must match too.
  if (tag !== names.tag || version !== names.version) {
    throw invalid("channel manifest tag and version are not canonical");
  }
  if (trimmed(manifest.baseVersion) !== names.baseVersion) {
    throw invalid("channel manifest baseVersion disagrees with tag");
  }
  if (manifest.prerelease !== names.prerelease) {
    throw invalid("channel manifest prerelease disagrees with tag");
  }
  const publishedAt = trimmed(manifest.publishedAt);
  if (!validRfc3339(publishedAt)) throw invalid("channel manifest publishedAt is invalid");
  // The page may lie below either of two roots, but the result carries the computed address, so a
  // legacy one goes no further.
  const legacyUrl = `${pages.legacyV1ReleasePageRoot}/${tag}`;
  if (manifest.releaseUrl !== names.releaseUrl && manifest.releaseUrl !== legacyUrl) {
    throw invalid("channel manifest releaseUrl is not canonical");
  }
  if (fileName(manifest.sha256sums, "sha256sums") !== CHECKSUMS) {
    throw invalid("channel manifest sha256sums is invalid");
  }
  const platforms = readPlatforms(manifest.platforms, version);
  // Made anew instead of passing the input on, so fields that were not checked here are dropped.
  return { schemaVersion: 1, ...names, publishedAt, sha256sums: CHECKSUMS, platforms };
}

function readPlatforms(value: unknown, version: string): UpdateChannelManifest["platforms"] {
  const platforms = recordOf(value);
  if (!platforms) throw invalid("channel manifest platforms must be an object");
  const read = (platform: UpdatePlatform): PlatformFiles => {
    const files = recordOf(platforms[platform]);
    if (!files) throw invalid(`channel manifest is missing ${platform}`);
    return {
      feed: fileName(files.feed, `${platform}.feed`),
      installer: fileName(files.installer, `${platform}.installer`),
      ...(files.archive === undefined ? {} : { archive: fileName(files.archive, `${platform}.archive`) }),
    };
  };
  const mac = read("darwin-arm64");
  const windows = read("win32-x64");
  const expected = platformFilesOf(version);
  // The archive is optional in the type but not here: when it is missing, undefined differs from
  // the expected name and the manifest is refused.
  const isMac =
    mac.feed === expected["darwin-arm64"].feed &&
    mac.archive === expected["darwin-arm64"].archive &&
    mac.installer === expected["darwin-arm64"].installer;
  const isWindows =
    windows.feed === expected["win32-x64"].feed && windows.installer === expected["win32-x64"].installer;
  if (!isMac || !isWindows) {
    throw invalid("channel manifest platform assets do not match the release version");
  }
  return { "darwin-arm64": mac, "win32-x64": windows };
}

/**
 * Gives the name back unchanged, without trimming. Separators, null characters and the two dot
 * names are refused because the value must stay one part of a path.
 */
function fileName(value: unknown, field: string): string {
  if (typeof value !== "string" || value === "") throw invalid(`${field} must be a non-empty filename`);
  if (value === "." || value === ".." || /[/\\\0]/.test(value)) {
    throw invalid(`${field} must be a single filename`);
  }
  return value;
}

function validRfc3339(text: string): boolean {
  const [, moment] =
    /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.\d+)?(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/.exec(text) ?? [];
  // The year 0000 fits the pattern, and Date can read it, so it needs a test of its own.
  if (!moment || moment.startsWith("0000")) return false;
  // The offset was checked for its form and plays no part here. Read as UTC, a real date comes
  // back from toISOString with the same digits; a second of 60 gives an invalid date.
  const date = new Date(`${moment}Z`);
  // A 30 February would be read as a day in March.
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(moment);
}

/**
 * The same manifest, made from the code host's list of releases. Null when it has none for the running version; whatever
 * else may stand in the list is passed over.
 */
export function updateChannelManifestFromReleaseInventory(
  running: ParsedReleaseTag,
  inventory: unknown,
  pages: PageRoots,
): UpdateChannelManifest | null {
  if (!Array.isArray(inventory)) throw invalid("The GitHub release inventory must be an array.");
  let best: (ParsedReleaseTag & { readonly publishedAt: string }) | null = null;
  for (const entry of inventory) {
    // An entry that isn't an object becomes an empty record and is then passed over like one
    // without a tag.
    const release = releaseOfInventory(recordOf(entry) ?? {});
    if (!release) continue;
    // A stable version sees stable releases only. A candidate for 2.5.0 sees the other candidates
    // for 2.5.0 and also the final 2.5.0, but not 2.6.0.
    const isOfChannel = running.rc === null ? release.rc === null : release.base === running.base;
    if (isOfChannel && (!best || releaseOutranks(release, best))) best = release;
  }
  if (!best) return null;
  const names = releaseNames(best, pages);
  const { publishedAt } = best;
  const platforms = platformFilesOf(names.version);
  return { schemaVersion: 1, ...names, publishedAt, sha256sums: CHECKSUMS, platforms };
}

/** Null for a draft, a release of something else and one that is not complete. */
function releaseOfInventory(entry: Readonly<Record<string, unknown>>) {
  const tag = trimmed(entry.tag_name);
  const release = parsePellowmarshReleaseTag(tag);
  if (entry.draft === true || !release || tag !== canonicalReleaseTag(release)) return null;
  // The host's flag counts only when it is a boolean. A release that is flagged as a prerelease
  // but has no rc in its tag is passed over.
  if (typeof entry.prerelease === "boolean" && entry.prerelease !== (release.rc !== null)) return null;
  const publishedAt = trimmed(entry.published_at);
  if (!validRfc3339(publishedAt)) return null;
  const names = (Array.isArray(entry.assets) ? entry.assets : []).map((asset) => recordOf(asset)?.name);
  const files = Object.values(platformFilesOf(canonicalApplicationVersion(release)));
  // Six names must be there: the checksums, three files for macOS and two for Windows. A release
  // still lacking files for one platform is passed over on the other too, and the next best can
  // win.
  const isComplete = [CHECKSUMS, ...files.flatMap((of) => Object.values(of))].every((name) =>
    names.includes(name),
  );
  return isComplete ? { ...release, publishedAt } : null;
}

/** The manifest's release, when the running version may move on to it; else null. */
export function candidateFromUpdateChannel(
  running: string,
  document: unknown,
  platform: UpdatePlatform,
  pages: PageRoots,
): UpdateCandidate | null {
  // The application's own version gets its own error code, so this failure can be told from a bad
  // manifest.
  if (!parsePellowmarshReleaseTag(running)) {
    throw new UpdateChannelError("current_version_invalid", "current app version is unsupported");
  }
  const { tag, version, baseVersion, prerelease, releaseUrl, platforms } = validateUpdateChannelManifest(
    document,
    pages,
  );
  // Null means that there is nothing to move on to. A document that is wrong has thrown before
  // this.
  if (!isForwardVersion(running, version)) return null;
  return { tag, version, baseVersion, prerelease, releaseUrl, ...platforms[platform] };
}
