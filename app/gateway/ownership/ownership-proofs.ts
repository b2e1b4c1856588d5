import { createHmac, timingSafeEqual } from "node:crypto";
import { DESKTOP_GATEWAY_AUTH_CONTEXT } from "../../core/wire-constants.ts";
import type { DesktopGatewayIdentity, DesktopGatewayOwnershipRecord } from "./ownership-record.ts";
import { isHexDigest } from "./ownership-record.ts";

export const DESKTOP_GATEWAY_LIFECYCLE_PROTOCOL = "pellowmarsh-desktop-lifecycle-v1";

/** The only text that proofs cover: keys sorted at every level, no white space. Both sides build the same bytes. */
function canonicalSortedAsciiJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalSortedAsciiJson).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const members = value as Readonly<Record<string, unknown>>;
  const texts = Object.keys(members)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalSortedAsciiJson(members[key])}`);
  return `{${texts.join(",")}}`;
}

/** The key is the nonce's text, not the bytes that it encodes. */
function keyed(nonce: string, message: string): string {
  return createHmac("sha256", nonce).update(message, "utf8").digest("hex");
}

function identityOf(record: DesktopGatewayIdentity): DesktopGatewayIdentity {
  const { schema_version, protocol, profile_fingerprint, pid, start_identity, port, version } = record;
  return { schema_version, protocol, profile_fingerprint, pid, start_identity, port, version };
}

/** What a gateway proves when it answers a challenge. */
export function desktopGatewayIdentityProof(
  nonce: string,
  identity: DesktopGatewayIdentity,
  challenge: string,
): string {
  return keyed(nonce, canonicalSortedAsciiJson({ ...identityOf(identity), challenge }));
}

/** What the shell proves when it asks a gateway to stop. */
export function desktopGatewayShutdownProof(
  record: DesktopGatewayOwnershipRecord,
  challenge: string,
): string {
  const message = { ...identityOf(record), action: "shutdown", challenge };
  return keyed(record.instance_nonce, canonicalSortedAsciiJson(message));
}

/** What both sides prove in a lifecycle exchange. The fields are those that were really sent or received. */
export function desktopGatewayLifecycleProof(
  record: DesktopGatewayOwnershipRecord,
  challenge: string,
  action: string,
  fields: Readonly<Record<string, unknown>>,
): string {
  const message = {
    ...identityOf(record),
    ...fields,
    lifecycle_protocol: DESKTOP_GATEWAY_LIFECYCLE_PROTOCOL,
    action,
    challenge,
  };
  return keyed(record.instance_nonce, canonicalSortedAsciiJson(message));
}

/** The owner token, with which the Control UI and the renderer proxy address an owned gateway. */
export function desktopGatewayAuthToken(nonce: string): string {
  return keyed(nonce, DESKTOP_GATEWAY_AUTH_CONTEXT);
}

/** Compares in constant time. Anything but two well-formed proofs is unequal. */
export function isSameProof(one: unknown, other: unknown): boolean {
  return (
    isHexDigest(one) &&
    isHexDigest(other) &&
    timingSafeEqual(Buffer.from(one, "hex"), Buffer.from(other, "hex"))
  );
}
