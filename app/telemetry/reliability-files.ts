import { randomUUID } from "node:crypto";
import { lstatSync, readdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Clock } from "../core/clock.ts";
import { CURRENT_NOTICE_VERSION_BY_SCOPE } from "../profile/config-toml/telemetry-consent.ts";
import {
  canWriteDurableTelemetryMarker,
  DESKTOP_RELIABILITY_RECOVERY_MARKER_PREFIX,
  DESKTOP_RELIABILITY_SESSION_MARKER_NAME,
  DESKTOP_RELIABILITY_TURN_MARKER_PREFIX,
  DESKTOP_UPDATE_TRANSITION_MARKER_NAME,
  EARLY_SPOOL_DURABLE_MARKER_RESERVATION_BYTES,
  type EarlySpool,
  ensureScopeDirectory,
  isAcknowledged,
  markedSession,
  spoolEarlyTelemetryEvent,
} from "./early-spool.ts";
import {
  readSmallJson,
  replacePrivateFile,
  requireRealDirectory,
  requireReplaceable,
  syncDirectoryBestEffort,
} from "./private-files.ts";
import { type DesktopReliabilitySessionMarker, parseSessionMarker } from "./session-marker.ts";
import type { TelemetryPlatform } from "./telemetry-words.ts";
import { type DesktopUpdateTransitionMarker, parseUpdateMarker } from "./update-marker.ts";

const DESKTOP_RELIABILITY_MAX_RECOVERY_MARKERS = 32;

export interface ReliabilityFilesDeps extends EarlySpool {
  readonly clock: Pick<Clock, "wall">;
  readonly platform: TelemetryPlatform;
  /** Asked before and during every write. The question itself can end the running session, but never begin one. */
  isAllowed(): boolean;
}

/** What the events of one report share. Each comes from a marker, so that a second attempt writes the same bytes. */
export interface ReliabilityEventHead {
  readonly event_name: string;
  readonly event_id: string;
  readonly occurred_at_utc: string;
  readonly source: "desktop" | "updater";
  readonly app_version: string;
  readonly device_id: string | null;
}

/**
 * The reliability record of one profile: a few markers, and the events that go to the gateway. Nothing here fails; the caller
 * tries again what could not be written. Removing needs no consent.
 */
export class ReliabilityFiles {
  readonly #deps: ReliabilityFilesDeps;
  readonly #directory: string;

  constructor(deps: ReliabilityFilesDeps) {
    this.#deps = deps;
    this.#directory = join(deps.spoolRoot, "reliability");
  }

  /** Answers whether the event will reach the gateway. */
  emit(head: ReliabilityEventHead, fields: Readonly<Record<string, unknown>>): boolean {
    const { clock, isAllowed, platform } = this.#deps;
    if (!isAllowed()) return false;
    const { device_id, event_id, event_name, occurred_at_utc, source, app_version } = head;
    // The order is part of the event: it is compared byte for byte.
    const event = {
      event_name,
      event_version: 1,
      event_id,
      occurred_at_utc,
      source,
      app_version,
      platform,
      consent_scope: "reliability",
      notice_version: CURRENT_NOTICE_VERSION_BY_SCOPE.reliability,
      sample_rate: 1,
      ...(device_id !== null && { device_id }),
      ...fields,
    };
    return isAcknowledged(spoolEarlyTelemetryEvent(this.#deps, event, clock.wall()));
  }

  readSession(name = DESKTOP_RELIABILITY_SESSION_MARKER_NAME): DesktopReliabilitySessionMarker | null {
    return parseSessionMarker(this.#read(name));
  }

  writeSession(
    marker: DesktopReliabilitySessionMarker,
    name = DESKTOP_RELIABILITY_SESSION_MARKER_NAME,
  ): boolean {
    return this.#write(name, marker);
  }

  readUpdate(): DesktopUpdateTransitionMarker | null {
    return parseUpdateMarker(this.#read(DESKTOP_UPDATE_TRANSITION_MARKER_NAME));
  }

  writeUpdate(marker: DesktopUpdateTransitionMarker): boolean {
    return this.#write(DESKTOP_UPDATE_TRANSITION_MARKER_NAME, marker);
  }

  removeSession(name = DESKTOP_RELIABILITY_SESSION_MARKER_NAME): void {
    this.#remove(name);
  }

  removeUpdate(): void {
    this.#remove(DESKTOP_UPDATE_TRANSITION_MARKER_NAME);
  }

  /** What the gateway has counted for a session, as it stands there. */
  readTurns(sessionId: string): unknown {
    return this.#read(`${DESKTOP_RELIABILITY_TURN_MARKER_PREFIX}${sessionId}.tmp`);
  }

  removeTurns(sessionId: string): void {
    this.#remove(`${DESKTOP_RELIABILITY_TURN_MARKER_PREFIX}${sessionId}.tmp`);
  }

  /** The sessions that the gateway has counted turns for. */
  get countedSessions(): string[] {
    return this.#sessions(DESKTOP_RELIABILITY_TURN_MARKER_PREFIX);
  }

  /** Earlier sessions that wait for their report. */
  get waitingSessions(): string[] {
    return this.#sessions(DESKTOP_RELIABILITY_RECOVERY_MARKER_PREFIX);
  }

  /**
   * Has the session marker wait for its report under a name of its own, and answers that name. Null when too many wait
   * already, or when it must not or cannot be done. It is moved, not copied: a second one would be reported again.
   */
  setAside({ app_session_id }: DesktopReliabilitySessionMarker): string | null {
    const name = recoveryMarkerName(app_session_id);
    const isFull = this.waitingSessions.length >= DESKTOP_RELIABILITY_MAX_RECOVERY_MARKERS;
    if (isFull || !this.#deps.isAllowed()) return null;
    try {
      requireReplaceable(join(this.#directory, name));
      renameSync(join(this.#directory, DESKTOP_RELIABILITY_SESSION_MARKER_NAME), join(this.#directory, name));
    } catch {
      return null;
    }
    syncDirectoryBestEffort(this.#directory);
    return name;
  }

  /** Only a plain file. */
  #remove(name: string): void {
    try {
      requireRealDirectory(this.#directory);
      const path = join(this.#directory, name);
      if (lstatSync(path, { throwIfNoEntry: false })?.isFile()) rmSync(path);
    } catch {
      // Then it stays.
    }
  }

  #sessions(prefix: string): string[] {
    try {
      requireRealDirectory(this.#directory);
      return readdirSync(this.#directory)
        .flatMap((name) => markedSession(name, prefix) ?? [])
        .sort();
    } catch {
      return [];
    }
  }

  #read(name: string): unknown {
    try {
      requireRealDirectory(this.#deps.spoolRoot);
      requireRealDirectory(this.#directory);
    } catch {
      return null;
    }
    return readSmallJson(join(this.#directory, name), EARLY_SPOOL_DURABLE_MARKER_RESERVATION_BYTES);
  }

  #write(name: string, marker: object): boolean {
    const { clock, isAllowed, spoolRoot } = this.#deps;
    const payload = Buffer.from(`${JSON.stringify(marker)}\n`);
    if (payload.length > EARLY_SPOOL_DURABLE_MARKER_RESERVATION_BYTES || !isAllowed()) return false;
    try {
      ensureScopeDirectory(spoolRoot, "reliability");
      // Asked again: when consent is withdrawn, the gateway removes the folder, and the marker would land in a new one.
      if (!isAllowed()) return false;
      if (!canWriteDurableTelemetryMarker(spoolRoot, name, payload.length, clock.wall())) return false;
      const temporary = `${name.slice(0, -".tmp".length)}.${randomUUID()}.tmp`;
      const path = join(this.#directory, name);
      return replacePrivateFile(path, join(this.#directory, temporary), payload, isAllowed);
    } catch {
      return false;
    }
  }
}

export function recoveryMarkerName(sessionId: string): string {
  return `${DESKTOP_RELIABILITY_RECOVERY_MARKER_PREFIX}${sessionId}.tmp`;
}
