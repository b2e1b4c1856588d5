/**
 * The early spool: each event of the shell becomes a file, which the gateway claims and forwards. The shell itself sends
 * nothing. Both work in the same folders without a lock: a ready file comes into being whole, and never changes.
 */
import { randomUUID } from "node:crypto";
import { lstatSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { TelemetryScope } from "../profile/config-toml/telemetry-consent.ts";
import { resolveMirroredConsent } from "./consent-mirror.ts";
import {
  claimPrivateDirectory,
  replacePrivateFile,
  requireRealDirectory,
  requireReplaceable,
  UnsafePathError,
} from "./private-files.ts";
import type { DesktopTelemetryRuntimeGate } from "./runtime-gate.ts";
import { type DesktopTelemetryEvent, validateDesktopEarlyTelemetryEvent } from "./telemetry-events.ts";
import { isBoundedInteger, isUuidV4 } from "./value-forms.ts";

const EARLY_SPOOL_MAX_FILES = 512;
const EARLY_SPOOL_MAX_BYTES = 4 * 1024 * 1024;
const EARLY_SPOOL_MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;
/** A durable marker counts as at least this many bytes, and may not hold more. So it can always grow in its place. */
export const EARLY_SPOOL_DURABLE_MARKER_RESERVATION_BYTES = 32 * 1024;

export const DESKTOP_RELIABILITY_SESSION_MARKER_NAME = ".desktop-reliability-session.tmp";
export const DESKTOP_UPDATE_TRANSITION_MARKER_NAME = ".desktop-update-transition.tmp";
export const DESKTOP_RELIABILITY_RECOVERY_MARKER_PREFIX = ".desktop-reliability-recovery-";
export const DESKTOP_RELIABILITY_TURN_MARKER_PREFIX = ".desktop-reliability-turns-";

export interface EarlySpool {
  readonly spoolRoot: string;
  readonly consentMirrorPath: string;
  readonly runtimeGate: DesktopTelemetryRuntimeGate;
  readonly environment: Readonly<NodeJS.ProcessEnv>;
}

export type EarlySpoolResult =
  /** "duplicate": the same bytes were there already. */
  | { readonly status: "written" | "duplicate" }
  | {
      readonly status: "dropped";
      readonly reason: "consent_blocked" | "invalid_event" | "io_error" | "unsafe_path" | "quota_exceeded";
    };

/** Whether the event will reach the gateway. If not, the caller tries again later, with the same event. */
export function isAcknowledged({ status }: EarlySpoolResult): boolean {
  return status !== "dropped";
}

/** The session that a marker's name carries; null for any other name. */
export function markedSession(name: string, prefix: string): string | null {
  if (!name.startsWith(prefix) || !name.endsWith(".tmp")) return null;
  const id = name.slice(prefix.length, -".tmp".length);
  return isUuidV4(id) ? id : null;
}

export function isDurableTelemetryMarker(name: string): boolean {
  return (
    name === DESKTOP_RELIABILITY_SESSION_MARKER_NAME ||
    name === DESKTOP_UPDATE_TRANSITION_MARKER_NAME ||
    markedSession(name, DESKTOP_RELIABILITY_RECOVERY_MARKER_PREFIX) !== null ||
    markedSession(name, DESKTOP_RELIABILITY_TURN_MARKER_PREFIX) !== null
  );
}

/** Hands one event over. Never fails. */
export function spoolEarlyTelemetryEvent(spool: EarlySpool, event: unknown, now: number): EarlySpoolResult {
  if (!spool.runtimeGate.isOpen) return dropped("consent_blocked");
  let valid: DesktopTelemetryEvent;
  try {
    valid = validateDesktopEarlyTelemetryEvent(event);
  } catch {
    return dropped("invalid_event");
  }
  if (!isConsented(spool, valid)) return dropped("consent_blocked");
  try {
    const directory = ensureScopeDirectory(spool.spoolRoot, valid.consent_scope);
    // Asked again: when consent is withdrawn, the gateway removes the folder, and the event would land in a new one.
    if (!isConsented(spool, valid)) return dropped("consent_blocked");
    const path = join(directory, `${valid.event_id}.ready`);
    const payload = Buffer.from(JSON.stringify(valid));
    if (isReady(path, payload)) return { status: "duplicate" };
    const { files, bytes } = pruneAndMeasure(spool.spoolRoot, now);
    if (files + 1 > EARLY_SPOOL_MAX_FILES || bytes + payload.length > EARLY_SPOOL_MAX_BYTES) {
      return dropped("quota_exceeded");
    }
    replacePrivateFile(
      path,
      join(directory, `.${valid.event_id}.${process.pid}.${randomUUID()}.tmp`),
      payload,
    );
    return { status: "written" };
  } catch (error) {
    const isUnsafe =
      error instanceof UnsafePathError ||
      ["ELOOP", "ENOTDIR", "EISDIR"].includes((error as NodeJS.ErrnoException).code ?? "");
    return dropped(isUnsafe ? "unsafe_path" : "io_error");
  }
}

function dropped(reason: Extract<EarlySpoolResult, { status: "dropped" }>["reason"]): EarlySpoolResult {
  return { status: "dropped", reason };
}

function isConsented(
  { consentMirrorPath, environment }: EarlySpool,
  { consent_scope, notice_version }: DesktopTelemetryEvent,
): boolean {
  const consent = resolveMirroredConsent(consentMirrorPath, consent_scope, environment);
  return consent.enabled && consent.noticeVersion === notice_version;
}

export function ensureScopeDirectory(spoolRoot: string, scope: TelemetryScope): string {
  claimPrivateDirectory(spoolRoot);
  const directory = join(spoolRoot, scope);
  claimPrivateDirectory(directory);
  return directory;
}

/** Whether the event is there already. Another text under its id fails: it is not ours to replace. */
function isReady(path: string, payload: Buffer): boolean {
  requireReplaceable(path);
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return false;
  if (status.size === payload.length && readFileSync(path).equals(payload)) return true;
  throw new UnsafePathError("Another event has this id.");
}

/** Removes what nobody has fetched for a week, and counts the rest, in both scopes together. */
function pruneAndMeasure(spoolRoot: string, now: number): { readonly files: number; readonly bytes: number } {
  let files = 0;
  let bytes = 0;
  for (const scope of ["reliability", "growth"]) {
    const directory = join(spoolRoot, scope);
    if (!lstatSync(directory, { throwIfNoEntry: false })) continue;
    requireRealDirectory(directory);
    for (const name of readdirSync(directory)) {
      const path = join(directory, name);
      const status = lstatSync(path, { throwIfNoEntry: false });
      // The gateway has fetched it meanwhile.
      if (!status) continue;
      if (status.isDirectory()) throw new UnsafePathError("The spool holds a folder.");
      const isMarker = isDurableTelemetryMarker(name);
      const isOurs = name.endsWith(".ready") || name.includes(".processing.") || name.includes(".tmp");
      if (isOurs && !isMarker && now - status.mtimeMs > EARLY_SPOOL_MAX_AGE_MS) {
        rmSync(path, { force: true });
        continue;
      }
      files += 1;
      bytes += isMarker ? reserved(status.size) : status.size;
    }
  }
  return { files, bytes };
}

function reserved(size: number): number {
  return Math.max(size, EARLY_SPOOL_DURABLE_MARKER_RESERVATION_BYTES);
}

/**
 * Whether a marker of this size may be made or replaced now. A full spool still lets one be replaced that does not grow, so
 * that its report can go on.
 */
export function canWriteDurableTelemetryMarker(
  spoolRoot: string,
  name: string,
  payloadBytes: number,
  now: number,
): boolean {
  if (!isDurableTelemetryMarker(name) || !isBoundedInteger(payloadBytes, EARLY_SPOOL_MAX_BYTES)) return false;
  try {
    const directory = join(spoolRoot, "reliability");
    requireRealDirectory(spoolRoot);
    requireRealDirectory(directory);
    const path = join(directory, name);
    requireReplaceable(path);
    const replaced = lstatSync(path, { throwIfNoEntry: false });
    const { files, bytes } = pruneAndMeasure(spoolRoot, now);
    const nextFiles = files + (replaced ? 0 : 1);
    const nextBytes = bytes - (replaced ? reserved(replaced.size) : 0) + reserved(payloadBytes);
    if (nextFiles <= EARLY_SPOOL_MAX_FILES && nextBytes <= EARLY_SPOOL_MAX_BYTES) return true;
    return replaced !== undefined && nextBytes <= bytes;
  } catch {
    return false;
  }
}
