/** The files of a release. What is in them follows from their names, so that nothing has to be kept. */
import { createHash } from "node:crypto";
import { Readable } from "node:stream";

/** A release as the list names it. */
export interface Release {
  /** As the application writes it: "0.6.0-rc2". */
  readonly version: string;
  /** How large its Windows installer is; 1 MB when left out. */
  readonly installerBytes?: number;
}

const PACKAGE_BYTES = 1_000_000;
const BLOCK_BYTES = 64 * 1024;

export const tagOf = ({ version }: Release) => `v${version.replace("-", "")}`;

const installerOf = ({ version }: Release) => `Pellowmarsh-${version}-win-x64.exe`;
const macPackagesOf = ({ version }: Release) =>
  ["zip", "dmg"].map((kind) => `Pellowmarsh-${version}-mac-arm64.${kind}`);

const packagesOf = (release: Release) => [...macPackagesOf(release), installerOf(release)];

/** The names of all its files. */
export const assetsOf = (release: Release) => [
  "SHA256SUMS",
  "latest-mac.yml",
  "latest.yml",
  ...packagesOf(release),
];

export function platformsOf(release: Release) {
  const [archive, installer] = macPackagesOf(release);
  return {
    "darwin-arm64": { feed: "latest-mac.yml", archive, installer },
    "win32-x64": { feed: "latest.yml", installer: installerOf(release) },
  };
}

export interface Asset {
  readonly size: number;
  read(): Readable;
}

/** Null when the release has no such file. */
export function assetOf(release: Release, name: string): Asset | null {
  if (packagesOf(release).includes(name)) return packageOf(release, name);
  const text = textOf(release, name);
  return text === null ? null : { size: Buffer.byteLength(text), read: () => Readable.from([text]) };
}

function textOf(release: Release, name: string): string | null {
  if (name === "SHA256SUMS") {
    const line = (each: string) => `${digestOf(release, each, "sha256").toString("hex")}  ${each}\n`;
    return packagesOf(release).map(line).join("");
  }
  if (name === "latest-mac.yml") return feedOf(release, macPackagesOf(release));
  return name === "latest.yml" ? feedOf(release, [installerOf(release)]) : null;
}

/** As the native updater reads it. */
function feedOf(release: Release, names: readonly string[]): string {
  const files = names.map((name) => ({
    name,
    sha512: digestOf(release, name, "sha512").toString("base64"),
    size: packageOf(release, name).size,
  }));
  return [
    `version: ${release.version}`,
    "files:",
    ...files.flatMap(({ name, sha512, size }) => [
      `  - url: ${name}`,
      `    sha512: ${sha512}`,
      `    size: ${size}`,
    ]),
    `path: ${files[0]?.name}`,
    `sha512: ${files[0]?.sha512}`,
    "releaseDate: '2026-01-15T10:00:00.000Z'",
    "",
  ].join("\n");
}

function packageOf(release: Release, name: string): Asset {
  const isInstaller = name === installerOf(release);
  const size = (isInstaller && release.installerBytes) || PACKAGE_BYTES;
  return { size, read: () => Readable.from(blocksOf(name, size)) };
}

function* blocksOf(name: string, size: number): Generator<Buffer> {
  const block = Buffer.alloc(BLOCK_BYTES, name);
  for (let start = 0; start < size; start += BLOCK_BYTES) {
    // Each block differs, so that one that is missing or stands elsewhere shows.
    const copy = Buffer.from(block.subarray(0, Math.min(BLOCK_BYTES, size - start)));
    copy.write(String(start));
    yield copy;
  }
}

function digestOf(release: Release, name: string, algorithm: "sha256" | "sha512"): Buffer {
  const hash = createHash(algorithm);
  for (const block of blocksOf(name, packageOf(release, name).size)) hash.update(block);
  return hash.digest();
}
