import { createHash } from "node:crypto";
import type { BigIntStats } from "node:fs";
import { createReadStream } from "node:fs";
import { lstat, mkdir, readFile, realpath, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { atomicWriteFile } from "../../core/atomic-write-file.ts";
import { recordOf } from "../../core/record.ts";
import {
  canonicalApplicationVersion,
  canonicalReleaseTag,
  isForwardVersion,
  parsePellowmarshReleaseTag,
} from "../finding/release-version.ts";
import { type UpdateCandidate, windowsInstallerName } from "../finding/update-channel.ts";
import { WindowsUpdateSecurityError } from "../update-errors.ts";

/** 4 GiB. */
export const MAX_INSTALLER_BYTES = 2 ** 32;
const WINDOWS_UPDATE_CACHE_DESCRIPTOR = "windows-update-cache.json";
const MAX_DESCRIPTOR_BYTES = 16 * 1024;

/** What is known of the installer that lies beside it. Never a path: its place follows from its name. */
export interface WindowsUpdateCacheDescriptor {
  readonly schemaVersion: 1;
  readonly tag: string;
  readonly version: string;
  readonly installer: string;
  readonly sha256: string;
  readonly bytes: number;
}

type Release = Pick<UpdateCandidate, "tag" | "version" | "installer">;

/** Null unless every field is as this application writes it. */
function readDescriptor(value: unknown): WindowsUpdateCacheDescriptor | null {
  const { schemaVersion, tag, version, installer, sha256, bytes } = recordOf(value) ?? {};
  const release = parsePellowmarshReleaseTag(version);
  if (schemaVersion !== 1 || !release || version !== canonicalApplicationVersion(release)) return null;
  if (tag !== canonicalReleaseTag(release) || installer !== windowsInstallerName(version)) return null;
  if (typeof sha256 !== "string" || !/^[0-9a-f]{64}$/.test(sha256)) return null;
  if (!Number.isSafeInteger(bytes)) return null;
  const size = Number(bytes);
  if (size < 1 || size > MAX_INSTALLER_BYTES) return null;
  return { schemaVersion, tag, version, installer, sha256, bytes: size };
}

export function createWindowsUpdateCacheDescriptor(
  { tag, version, installer }: Release,
  sha256: string,
  bytes: number,
): WindowsUpdateCacheDescriptor {
  const descriptor = readDescriptor({ schemaVersion: 1, tag, version, installer, sha256, bytes });
  if (!descriptor) throw new Error("The Windows installer cache descriptor is invalid.");
  return descriptor;
}

/** Null when there is none, or none that can be trusted. */
export async function loadWindowsUpdateCache(folder: string): Promise<WindowsUpdateCacheDescriptor | null> {
  const path = join(folder, WINDOWS_UPDATE_CACHE_DESCRIPTOR);
  try {
    const status = await lstat(path);
    if (!status.isFile() || status.size > MAX_DESCRIPTOR_BYTES) return null;
    return readDescriptor(JSON.parse(await readFile(path, "utf8")));
  } catch {
    return null;
  }
}

/** Null forgets what stood there. The installer itself stays. */
export async function saveWindowsUpdateCache(
  folder: string,
  descriptor: WindowsUpdateCacheDescriptor | null,
): Promise<void> {
  if (descriptor) await mkdir(folder, { recursive: true });
  const status = await lstat(folder).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return null;
    throw error;
  });
  if (!status) return;
  if (!status.isDirectory()) throw new Error("The Windows installer cache directory is invalid.");
  const path = join(folder, WINDOWS_UPDATE_CACHE_DESCRIPTOR);
  if (descriptor) await atomicWriteFile(path, `${JSON.stringify(descriptor)}\n`, 0o600);
  else await rm(path, { force: true });
}

/** An installer that was just looked at from the beginning. */
export interface VerifiedWindowsInstaller {
  readonly path: string;
  readonly descriptor: WindowsUpdateCacheDescriptor;
}

export interface CachedInstallerDeps {
  readonly folder: string;
  /** The running version. */
  readonly version: string;
  /** Fails when the signature isn't right. */
  verifySignature(path: string): Promise<void>;
}

/**
 * Looks at an installer on the disk as if nothing were known of it. Null when it is not, or not any more, what its
 * descriptor says; fails only when its signature is wrong or cannot be checked.
 */
export async function verifyCachedInstaller(
  { folder, version, verifySignature }: CachedInstallerDeps,
  descriptor: WindowsUpdateCacheDescriptor | null,
  expected: Release | null,
): Promise<VerifiedWindowsInstaller | null> {
  if (!descriptor || !isForwardVersion(version, descriptor.version)) return null;
  if (expected && !isSameRelease(expected, descriptor)) return null;
  try {
    if (!(await lstat(folder)).isDirectory()) return null;
    const path = join(await realpath(folder), descriptor.installer);
    const before = await lstat(path, { bigint: true });
    if (!before.isFile() || before.size !== BigInt(descriptor.bytes)) return null;
    if (resolve(await realpath(path)) !== resolve(path)) return null;
    if ((await digestOf(path)) !== descriptor.sha256) return null;
    await verifySignature(path);
    // Otherwise a file that was exchanged meanwhile would be started.
    const isUnchanged = isSameFile(before, await lstat(path, { bigint: true }));
    return isUnchanged ? { path, descriptor } : null;
  } catch (error) {
    if (error instanceof WindowsUpdateSecurityError) throw error;
    return null;
  }
}

function isSameRelease(one: Release, other: Release): boolean {
  return one.tag === other.tag && one.version === other.version && one.installer === other.installer;
}

function isSameFile(before: BigIntStats, after: BigIntStats): boolean {
  return (
    after.isFile() &&
    (["ino", "size", "mtimeNs", "ctimeNs"] as const).every((field) => before[field] === after[field])
  );
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(path)) hash.update(piece);
  return hash.digest("hex");
}
