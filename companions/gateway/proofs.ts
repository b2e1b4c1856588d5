/** Proofs that only a holder of the launch nonce can make, and the facts that they cover. */
import { createHmac, timingSafeEqual } from "node:crypto";
import { DESKTOP_GATEWAY_AUTH_CONTEXT } from "../../app/core/wire-constants.ts";

export const OWNERSHIP_PROTOCOL = "pellowmarsh-desktop-gateway-ownership-v1";
export const LIFECYCLE_PROTOCOL = "pellowmarsh-desktop-lifecycle-v1";

const TOKEN = /^[A-Za-z0-9_-]{32,128}$/;

/** What a gateway says about itself; the ownership record adds the nonce. */
export interface OwnFacts {
  readonly schema_version: 1;
  readonly protocol: typeof OWNERSHIP_PROTOCOL;
  readonly profile_fingerprint: string;
  readonly pid: number;
  readonly start_identity: string;
  readonly port: number;
  readonly version: string;
}

/** Nonces and challenges have the same form. */
export function isToken(value: unknown): value is string {
  return typeof value === "string" && TOKEN.test(value);
}

/** JSON with sorted keys on every level, no white space and ASCII only. */
function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(",")}]`;
  if (typeof value === "object" && value !== null) {
    const members = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
    return `{${members.map(([key, member]) => `${canonicalJson(key)}:${canonicalJson(member)}`).join(",")}}`;
  }
  return JSON.stringify(value).replace(
    /[\u007f-\uffff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}

function keyed(nonce: string, message: string): string {
  return createHmac("sha256", nonce).update(message).digest("hex");
}

export function prove(nonce: string, covered: object): string {
  return keyed(nonce, canonicalJson(covered));
}

export function ownerToken(nonce: string): string {
  return keyed(nonce, DESKTOP_GATEWAY_AUTH_CONTEXT);
}

/** The time that this takes does not tell how much of a guess is right. */
export function isSameSecret(given: unknown, expected: string): boolean {
  if (typeof given !== "string" || given.length !== expected.length) return false;
  const bytes = Buffer.from(given);
  return bytes.length === expected.length && timingSafeEqual(bytes, Buffer.from(expected));
}
