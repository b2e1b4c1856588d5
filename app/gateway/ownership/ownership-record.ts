import { createHash, randomBytes } from "node:crypto";
import { realpathSync } from "node:fs";
import { lstat, readFile } from "node:fs/promises";
import { join, normalize, resolve } from "node:path";
import { recordOf } from "../../core/record.ts";
import type { GatewayProcessOwnershipContext } from "../gateway-children.ts";

const DESKTOP_GATEWAY_OWNERSHIP_SCHEMA_VERSION = 1;
const DESKTOP_GATEWAY_OWNERSHIP_PROTOCOL = "pellowmarsh-desktop-gateway-ownership-v1";
const RECORD_MAX_BYTES = 16_384;

/** What a gateway says of itself, in its record and in its answer to a challenge. */
export interface DesktopGatewayIdentity {
  readonly schema_version: typeof DESKTOP_GATEWAY_OWNERSHIP_SCHEMA_VERSION;
  readonly protocol: typeof DESKTOP_GATEWAY_OWNERSHIP_PROTOCOL;
  readonly profile_fingerprint: string;
  /** The gateway's own process, which in development is a descendant of the launched child. */
  readonly pid: number;
  readonly start_identity: string;
  readonly port: number;
  readonly version: string;
}

/** The document that a gateway keeps about itself from its start until it has released the profile. */
export interface DesktopGatewayOwnershipRecord extends DesktopGatewayIdentity {
  readonly instance_nonce: string;
}

export type DesktopGatewayOwnershipLoadResult =
  | { readonly status: "valid"; readonly record: DesktopGatewayOwnershipRecord }
  | { readonly status: "invalid" | "missing"; readonly record: null };

/** What one launch expects of its record. */
export interface DesktopGatewayLaunchAuthority {
  readonly instanceNonce: string;
  readonly profileFingerprint: string;
  readonly port: number;
}

export function isIntegerBetween(value: unknown, least: number, most: number): value is number {
  return Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
}

function isTextOfLength(value: unknown, most: number): value is string {
  return typeof value === "string" && value.length >= 1 && value.length <= most;
}

/** 32 bytes or a digest as text: profile fingerprints and proofs. */
export function isHexDigest(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

/** Nonces and challenges. */
export function isOwnershipToken(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9_-]{32,128}$/.test(value);
}

export function parseDesktopGatewayIdentity(value: unknown): DesktopGatewayIdentity | null {
  const { schema_version, protocol, profile_fingerprint, pid, start_identity, port, version } =
    recordOf(value) ?? {};
  return schema_version === DESKTOP_GATEWAY_OWNERSHIP_SCHEMA_VERSION &&
    protocol === DESKTOP_GATEWAY_OWNERSHIP_PROTOCOL &&
    isHexDigest(profile_fingerprint) &&
    isIntegerBetween(pid, 1, Number.MAX_SAFE_INTEGER) &&
    isTextOfLength(start_identity, 256) &&
    isIntegerBetween(port, 1, 65_535) &&
    isTextOfLength(version, 128)
    ? { schema_version, protocol, profile_fingerprint, pid, start_identity, port, version }
    : null;
}

export function parseDesktopGatewayOwnershipRecord(value: unknown): DesktopGatewayOwnershipRecord | null {
  const identity = parseDesktopGatewayIdentity(value);
  const instance_nonce = recordOf(value)?.instance_nonce;
  return identity && isOwnershipToken(instance_nonce) ? { ...identity, instance_nonce } : null;
}

/** Names a profile by its home. The gateway computes the same text, so the path itself is never exchanged. */
export function desktopProfileFingerprint(
  profileHome: string,
  platform: NodeJS.Platform = process.platform,
): string {
  let path: string;
  try {
    path = realpathSync.native(profileHome);
  } catch {
    path = resolve(profileHome);
  }
  path = normalize(path);
  return createHash("sha256")
    .update(platform === "win32" ? path.toLowerCase() : path, "utf8")
    .digest("hex");
}

export function desktopGatewayOwnershipRecordPath(ownershipDir: string): string {
  return join(resolve(ownershipDir), "desktop-gateway.json");
}

/**
 * Reads the record as it lies there now, and never repairs or deletes it. A linked, oversized or malformed one, or one
 * that was replaced meanwhile, is invalid: nobody may stop a process because of it.
 */
export async function loadDesktopGatewayOwnershipRecord(
  ownershipDir: string,
): Promise<DesktopGatewayOwnershipLoadResult> {
  const path = desktopGatewayOwnershipRecordPath(ownershipDir);
  const invalid = { status: "invalid", record: null } as const;
  try {
    const before = await lstat(path);
    if (!before.isFile() || before.size > RECORD_MAX_BYTES) return invalid;
    const text = await readFile(path, "utf8");
    const after = await lstat(path);
    const isSameFile = (["dev", "ino", "size", "mtimeMs"] as const).every(
      (name) => before[name] === after[name],
    );
    const record = isSameFile ? parseDesktopGatewayOwnershipRecord(JSON.parse(text)) : null;
    return record ? { status: "valid", record } : invalid;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? { status: "missing", record: null } : invalid;
  }
}

/** 32 random bytes as text. The text itself keys every proof. Challenges have the same form. */
export function createDesktopGatewayInstanceNonce(): string {
  return randomBytes(32).toString("base64url");
}

/** The names that differ from the launch. The process id is not compared: the child may be a launcher. */
export function desktopGatewayLaunchMismatch(
  record: DesktopGatewayOwnershipRecord,
  authority: DesktopGatewayLaunchAuthority,
): string[] {
  const expected = {
    instance_nonce: authority.instanceNonce,
    profile_fingerprint: authority.profileFingerprint,
    port: authority.port,
  };
  return (["instance_nonce", "profile_fingerprint", "port"] as const).filter(
    (name) => record[name] !== expected[name],
  );
}

function desktopGatewayOwnershipMatchesLaunch(
  record: DesktopGatewayOwnershipRecord,
  authority: DesktopGatewayLaunchAuthority,
): boolean {
  return desktopGatewayLaunchMismatch(record, authority).length === 0;
}

/** The record of exactly this launch, or null: the only one that a request about a child may be sent to. */
export async function loadLaunchedGatewayRecord(
  launch: GatewayProcessOwnershipContext | undefined,
): Promise<DesktopGatewayOwnershipRecord | null> {
  if (!launch) return null;
  const { record } = await loadDesktopGatewayOwnershipRecord(launch.ownershipDir);
  const authority = { ...launch, instanceNonce: launch.nonce };
  return record && desktopGatewayOwnershipMatchesLaunch(record, authority) ? record : null;
}

export function sameDesktopGatewayOwnershipInstance(
  one: DesktopGatewayOwnershipRecord,
  other: DesktopGatewayOwnershipRecord,
): boolean {
  return (
    ["protocol", "profile_fingerprint", "pid", "start_identity", "port", "instance_nonce"] as const
  ).every((name) => one[name] === other[name]);
}
