import { expect, it } from "vitest";
import { assetsOf, platformsOf, tagOf } from "../../../companions/services/releases/packages.ts";
import { releaseSettings } from "../release-settings.ts";
import {
  canonicalApplicationVersion,
  canonicalReleaseTag,
  isForwardVersion,
  type ParsedReleaseTag,
  parsePellowmarshReleaseTag,
} from "./release-version.ts";
import {
  candidateFromUpdateChannel,
  updateChannelManifestFromReleaseInventory,
  updateChannelManifestUrl,
  validateUpdateChannelManifest,
} from "./update-channel.ts";
import { orderedUpdateSources } from "./update-sources.ts";

const PAGES = releaseSettings.updateGithubReleasePageRoot;

function parsed(version: string): ParsedReleaseTag {
  const release = parsePellowmarshReleaseTag(version);
  if (!release) throw new Error(`${version} is no release.`);
  return release;
}

function manifest(version: string) {
  const tag = tagOf({ version });
  return {
    schemaVersion: 1,
    tag,
    version,
    baseVersion: version.split("-")[0],
    prerelease: version.includes("-"),
    publishedAt: "2024-02-29T10:00:00Z",
    releaseUrl: `${PAGES}/${tag}`,
    sha256sums: "SHA256SUMS",
    platforms: platformsOf({ version }),
  };
}

const read = (document: unknown) => validateUpdateChannelManifest(document, releaseSettings);

it("knows a release by every way in which it is written, and nothing else", () => {
  for (const text of ["0.5.0-rc.2", "v0.5.0rc2", "0.5.0RC2", " v00.05.0-rc02 "]) {
    const release = parsed(text);
    expect([canonicalReleaseTag(release), canonicalApplicationVersion(release)]).toEqual([
      "v0.5.0rc2",
      "0.5.0-rc2",
    ]);
  }
  const others = ["0.5.0-beta.1", "0.5", "0.5.0.1", "v0.5.0-rc", "0.5.0+build", "docs-v0.5.0", null];
  expect(others.map(parsePellowmarshReleaseTag)).toEqual(others.map(() => null));
  expect(updateChannelManifestUrl(parsed("0.5.0"), "https://m.test//")).toBe(
    "https://m.test/channels/stable.json",
  );
  expect(updateChannelManifestUrl(parsed("1.02.0-rc1"), "https://m.test")).toBe(
    "https://m.test/channels/preview/1.2.0.json",
  );
});

it("moves on within the running version's own line only", () => {
  const forward = [
    ["1.4.0", "1.4.1"],
    ["1.9.0", "1.10.0"],
    ["1.4.0-rc2", "1.4.0-rc10"],
    ["1.4.0-rc2", "1.4.0"],
  ] as const;
  const not = [
    ["1.4.0", "1.4.0"],
    ["1.4.0", "1.3.9"],
    ["1.4.0", "1.5.0-rc1"],
    ["1.4.0-rc2", "1.4.0-rc2"],
    ["1.4.0-rc2", "1.4.0-rc1"],
    ["1.4.0-rc2", "1.4.1"],
    ["0.0.0-dev", "1.0.0"],
  ] as const;
  expect(forward.filter(([from, to]) => !isForwardVersion(from, to))).toEqual([]);
  expect(not.filter(([from, to]) => isForwardVersion(from, to))).toEqual([]);
});

it("offers a manifest's release to the platform that asks, with the page where releases are now", () => {
  const legacy = { ...manifest("0.5.1"), releaseUrl: `${releaseSettings.legacyV1ReleasePageRoot}/v0.5.1` };
  expect(candidateFromUpdateChannel("0.5.0", legacy, "darwin-arm64", releaseSettings)).toEqual({
    tag: "v0.5.1",
    version: "0.5.1",
    baseVersion: "0.5.1",
    prerelease: false,
    releaseUrl: `${PAGES}/v0.5.1`,
    feed: "latest-mac.yml",
    archive: "Pellowmarsh-0.5.1-mac-arm64.zip",
    installer: "Pellowmarsh-0.5.1-mac-arm64.dmg",
  });
  expect(candidateFromUpdateChannel("0.5.1", legacy, "win32-x64", releaseSettings)).toBeNull();
});

it.each([
  ["a list", [], "must be an object"],
  ["another schema", { schemaVersion: 2 }, "unsupported channel manifest schemaVersion"],
  ["tag and version of two releases", { tag: "v0.5.2" }, "tag and version disagree"],
  ["a tag in another form", { tag: "v0.5.01" }, "not canonical"],
  ["a word for a truth value", { prerelease: "false" }, "prerelease disagrees"],
  ["a day that there is not", { publishedAt: "2023-02-29T10:00:00Z" }, "publishedAt is invalid"],
  ["an hour that there is not", { publishedAt: "2024-01-01T24:00:00Z" }, "publishedAt is invalid"],
  ["a leap second", { publishedAt: "2024-01-01T23:59:60Z" }, "publishedAt is invalid"],
  ["a page of somebody else", { releaseUrl: "https://evil.test/v0.5.1" }, "releaseUrl is not canonical"],
  ["a path for a file", { sha256sums: "../SHA256SUMS" }, "sha256sums must be a single filename"],
  ["no platforms", { platforms: [] }, "platforms must be an object"],
  ["one platform", { platforms: { "darwin-arm64": {} } }, "darwin-arm64.feed must be a non-empty filename"],
  [
    "the installer of another release",
    { platforms: platformsOf({ version: "0.5.0" }) },
    "platform assets do not match the release version",
  ],
])("refuses a manifest with %s", (_, change, message) => {
  const document = Array.isArray(change) ? change : { ...manifest("0.5.1"), ...change };
  expect(() => read(document)).toThrow(message);
});

it("takes the newest complete release of its channel from the code host's list", () => {
  const entry = (version: string, more: object = {}) => ({
    draft: false,
    prerelease: version.includes("-"),
    tag_name: tagOf({ version }),
    published_at: "2024-01-01T10:00:00.5+08:00",
    assets: assetsOf({ version }).map((name) => ({ name })),
    ...more,
  });
  const newest = (running: string, ...list: unknown[]) =>
    updateChannelManifestFromReleaseInventory(parsed(running), list, releaseSettings)?.version;
  const list = [
    null,
    entry("0.6.0-rc1"),
    entry("0.5.1"),
    entry("0.5.2", { draft: true }),
    entry("0.5.3", { assets: assetsOf({ version: "0.5.3" }).slice(1) }),
    entry("0.5.4", { prerelease: true }),
    entry("0.5.5", { tag_name: "V0.5.5" }),
  ];
  expect(newest("0.5.0", ...list)).toBe("0.5.1");
  expect(newest("0.5.0-rc2", entry("0.5.0-rc3"), entry("0.5.0"), entry("0.6.0"))).toBe("0.5.0");
  expect(newest("0.5.0-rc2", entry("0.6.0"))).toBeUndefined();
  expect(() => updateChannelManifestFromReleaseInventory(parsed("0.5.0"), {}, releaseSettings)).toThrow();
});

it("asks the source first that somebody has set, that worked last, or that is near", () => {
  const first = (tags: readonly string[], last: "oss" | "github" | null = null, override?: string) =>
    orderedUpdateSources(tags, last, override)[0];
  expect(first(["en-US"], "github", " China ")).toBe("oss");
  expect(first(["zh-CN"], "github", "constructor")).toBe("github");
  const near = [["en-US", "zh_CN"], ["zh"], ["en-CN"], ["zh-Hans"]];
  const far = [["zh-Hant"], ["zh-SG"], ["zh-TW"], ["en_US.UTF-8"], []];
  expect(near.map((tags) => first(tags))).toEqual(near.map(() => "oss"));
  expect(far.map((tags) => first(tags))).toEqual(far.map(() => "github"));
});
