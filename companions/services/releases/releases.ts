/**
 * The release mirror and the code host: two ways to the same releases, of which the code host also lists what the
 * application must pass over.
 */
import { existsSync, readFileSync } from "node:fs";
import { Readable } from "node:stream";
import { type Answer, type Call, json, notFound, type Route } from "../../common/http.ts";
import { assetOf, assetsOf, platformsOf, type Release, tagOf } from "./packages.ts";

/** The releases when there is no other list. The newest comes first. */
const RELEASES: readonly Release[] = [{ version: "0.2.0" }, { version: "0.2.0-rc1" }];
const PUBLISHED_AT = "2026-01-15T10:00:00Z";

const baseOf = ({ version }: Release) => version.split("-")[0];
const isFinal = ({ version }: Release) => !version.includes("-");

/** `address` is where these routes are served, and `listFile` may hold another list of releases. */
export function releaseRoutes(address: string, listFile: string): readonly Route[] {
  const releases = (): readonly Release[] =>
    existsSync(listFile) ? JSON.parse(readFileSync(listFile, "utf8")) : RELEASES;

  const channel = (belongs: (release: Release) => boolean): Answer => {
    const release = releases().find(belongs);
    if (!release) return notFound();
    const tag = tagOf(release);
    return json({
      schemaVersion: 1,
      tag,
      version: release.version,
      baseVersion: baseOf(release),
      prerelease: !isFinal(release),
      publishedAt: PUBLISHED_AT,
      releaseUrl: `${address}/host/page/${tag}`,
      sha256sums: "SHA256SUMS",
      platforms: platformsOf(release),
    });
  };

  const file = ({ headers, parts: [tag, name = ""] }: Call, isWrong = false): Answer => {
    const release = releases().find((each) => tagOf(each) === tag);
    const asset = release && assetOf(release, decodeURIComponent(name));
    if (!asset) return notFound();
    const { size } = asset;
    if (headers.range === "bytes=0-0" && !isWrong) {
      return { status: 206, headers: { "content-range": `bytes 0-0/${size}` }, body: " " };
    }
    const body = isWrong ? Readable.from(changed(asset.read())) : asset.read();
    return { status: 200, headers: { "content-length": size }, body };
  };

  return [
    { method: "GET", path: "/mirror/channels/stable.json", handle: () => channel(isFinal) },
    {
      method: "GET",
      path: /^\/mirror\/channels\/preview\/([\d.]+)\.json$/,
      handle: ({ parts: [base] }) => channel((release) => baseOf(release) === base),
    },
    { method: "GET", path: "/host/releases", handle: () => json(inventory(releases())) },
    {
      method: "GET",
      path: /^\/(?:mirror|host\/download)\/([^/]+)\/([^/]+)$/,
      handle: (call) => file(call),
      // With this fault, the server doesn't know ranges either.
      wrong: (call) => file(call, true),
    },
    {
      method: "GET",
      path: /^\/host\/page\/([\w.]+)$/,
      handle: ({ parts: [tag] }) => ({
        status: 200,
        headers: { "content-type": "text/html; charset=utf-8" },
        body: `<!doctype html><title>${tag}</title><h1>Pellowmarsh ${tag}</h1>`,
      }),
    },
  ];
}

/** As long as the right file, with one byte that differs. */
async function* changed(pieces: AsyncIterable<Buffer | string>) {
  let isFirst = true;
  for await (const piece of pieces) {
    const bytes = Buffer.from(piece);
    if (isFirst) bytes[0] = (bytes[0] ?? 0) ^ 1;
    isFirst = false;
    yield bytes;
  }
}

/** The code host's list. Before the real releases stand a draft, one that is still being uploaded, and one of something else. */
function inventory(releases: readonly Release[]) {
  const entry = (release: Release, more: object = {}) => ({
    draft: false,
    prerelease: !isFinal(release),
    tag_name: tagOf(release),
    published_at: PUBLISHED_AT,
    assets: assetsOf(release).map((name) => ({ name })),
    ...more,
  });
  return [
    entry({ version: "99.0.0" }, { draft: true }),
    entry({ version: "98.0.0" }, { assets: [{ name: "SHA256SUMS" }] }),
    entry({ version: "97.0.0" }, { tag_name: "handbook-v97.0.0" }),
    ...releases.map((release) => entry(release)),
  ];
}
