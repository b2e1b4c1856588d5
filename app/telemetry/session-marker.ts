/**
 * The record of one run of the application, from which its events are built: on disk before any of them, with their ids, so
 * that a report that was interrupted goes on with the same bytes.
 */
import { createHash } from "node:crypto";
import { recordOf } from "../core/record.ts";
import { isUtcTimestamp } from "../profile/credential/onboarding-receipt.ts";
import type { PerformanceSnapshot } from "./performance-accumulator.ts";
import {
  APP_START_ERROR_CODES,
  APP_START_STAGES,
  type AppStartErrorCode,
  type AppStartStage,
  CRASH_COMPONENTS,
  CRASH_ERROR_CODES,
  type CrashComponent,
  type CrashErrorCode,
  RESULT_OUTCOMES,
  type ResultOutcome,
} from "./telemetry-words.ts";
import {
  boundedCount,
  hasExactKeys,
  isBoundedInteger,
  isDigest,
  isOneOf,
  isSafeTelemetryVersion,
  isUuidV4,
  MAX_COUNTER,
  MAX_DURATION_MS,
} from "./value-forms.ts";

/**
 * Kept whole in the marker, because the process that reports a crash is usually a later one. When
 * a session left none, the report builds one in this same shape from the marker alone.
 */
export interface CrashFact {
  readonly component: CrashComponent;
  readonly error_code: CrashErrorCode;
  readonly error_fingerprint: string;
  readonly occurred_at_utc: string;
  /**
   * Measured from the start of the session, not of the process, and ending at the same moment that
   * occurred_at_utc names.
   */
  readonly runtime_ms: number;
}

export interface PersistedAppStartResult {
  readonly outcome: ResultOutcome;
  /** Null exactly on success, like the stage. */
  readonly error_code: AppStartErrorCode | null;
  readonly failure_stage: AppStartStage | null;
  readonly duration_ms: number;
  /**
   * Becomes the time of the start event, so a report that comes much later still names the moment
   * when the start ended.
   */
  readonly completed_at_ms: number;
}

/**
 * A marker is replaced, not changed in place: each step copies it with a few new fields and writes
 * the copy. The emitted flags tell a later report which events it can skip.
 */
export interface DesktopReliabilitySessionMarker {
  readonly schema_version: 4;
  /**
   * Taken once when the session begins, and carried by its events from then on. Null is valid, and
   * is also what markers of older schemas get.
   */
  readonly device_id: string | null;
  readonly marker_kind: "desktop_reliability_session";
  readonly app_session_id: string;
  /**
   * The version that ran the session. After an update the new build still reports the old session
   * under this one.
   */
  readonly app_version: string;
  readonly started_at_ms: number;
  /** Never goes back, whatever somebody does to the clock. */
  readonly last_observed_at_ms: number;
  /**
   * The event ids are drawn when the session begins. A report that breaks off between emitting and
   * setting its flag emits again with the same id.
   */
  readonly crash_event_id: string;
  /**
   * Used for the performance summary of every session, also of one that ended cleanly.
   */
  readonly recovered_performance_event_id: string;
  readonly app_start_event_id: string;
  /**
   * Can lie before started_at_ms, since the process runs before its session does. With a process
   * start at 1000, a session start at 1400 and a last observation at 1900, a broken-off start
   * lasted 900 ms and the session 500 ms.
   */
  readonly app_start_started_at_ms: number;
  /**
   * The last stage reached. If the session ends without a start result, this becomes the
   * failure_stage of the one made up for it.
   */
  readonly app_start_stage: AppStartStage;
  readonly app_start_result: PersistedAppStartResult | null;
  /** Also true when another session has to report the start. */
  readonly app_start_result_emitted: boolean;
  /** The first crash of the session. */
  readonly crash: CrashFact | null;
  /**
   * Stays false when a session ends with a crash noted in it. That keeps the marker on the disk,
   * and the next start tells the crash.
   */
  readonly crash_detected_emitted: boolean;
  /** False while the session runs. It stays false when the process is killed. */
  readonly clean_exit: boolean;
  readonly performance_summary_emitted: boolean;
  /** The grant under which the session began. */
  readonly consent_generation: string | null;
  /** True once the gateway's counts are part of the performance. */
  readonly gateway_turn_counts_applied: boolean;
  readonly performance: PerformanceSnapshot;
}

const FIRST_KEYS = [
  "schema_version",
  "marker_kind",
  "app_session_id",
  "app_version",
  "started_at_ms",
  "last_observed_at_ms",
  "crash_event_id",
  "recovered_performance_event_id",
  "crash",
  "crash_detected_emitted",
  "clean_exit",
  "performance_summary_emitted",
  "performance",
];
const START_KEYS = [
  "app_start_event_id",
  "app_start_started_at_ms",
  "app_start_stage",
  "app_start_result",
  "app_start_result_emitted",
];
const TURN_KEYS = ["consent_generation", "gateway_turn_counts_applied"];
/**
 * The exact keys of each schema, where version n stands at index n - 1. A new field needs a new
 * version with its own row here, and a default in parseSessionMarker for the older ones.
 */
const KEYS = [
  FIRST_KEYS,
  [...FIRST_KEYS, ...START_KEYS],
  [...FIRST_KEYS, ...START_KEYS, ...TURN_KEYS],
  [...FIRST_KEYS, ...START_KEYS, ...TURN_KEYS, "device_id"],
];

/**
 * Wider than isDate: a value that passes here may still be too large for a Date.
 */
export function isTimestamp(value: unknown): value is number {
  return isBoundedInteger(value, Number.MAX_SAFE_INTEGER);
}

/** A timestamp that can be written as a date. */
export function isDate(value: unknown): value is number {
  return isBoundedInteger(value, 8_640_000_000_000_000);
}

const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";

/**
 * Takes its expected keys from emptyPerformanceSnapshot, so a field added there makes stored
 * markers without it invalid.
 */
function isPerformance(value: unknown): value is PerformanceSnapshot {
  const performance = recordOf(value);
  if (!performance || !hasExactKeys(performance, Object.keys(emptyPerformanceSnapshot()))) return false;
  // The suffix of the name picks the limit. A new duration must end in _ms, or it is held to the
  // limit for counters.
  const isBounded = Object.entries(performance).every(([name, part]) =>
    isBoundedInteger(part, name.endsWith("_ms") ? MAX_DURATION_MS : MAX_COUNTER),
  );
  const { turn_count, stalled_turn_count, stall_count, monitored_request_count, slow_request_count } =
    value as PerformanceSnapshot;
  // A stalled turn is a turn and has at least one stall, but one turn can stall several times. So
  // 3 turns with 2 stalled and 5 stalls pass, while 2 stalled with 1 stall fail.
  return (
    isBounded &&
    stalled_turn_count <= turn_count &&
    stalled_turn_count <= stall_count &&
    slow_request_count <= monitored_request_count
  );
}

function isCrashFact(value: unknown): value is CrashFact {
  const crash = recordOf(value);
  return (
    crash !== null &&
    hasExactKeys(crash, ["component", "error_code", "error_fingerprint", "occurred_at_utc", "runtime_ms"]) &&
    isOneOf(crash.component, CRASH_COMPONENTS) &&
    isOneOf(crash.error_code, CRASH_ERROR_CODES) &&
    isDigest(crash.error_fingerprint) &&
    isUtcTimestamp(crash.occurred_at_utc) &&
    isBoundedInteger(crash.runtime_ms, MAX_DURATION_MS)
  );
}

/**
 * Code and stage go together: both null on success, both known words otherwise. A cancelled start
 * counts as otherwise and must name both.
 */
function isAppStartResult(value: unknown): value is PersistedAppStartResult {
  const result = recordOf(value);
  const keys = ["outcome", "error_code", "failure_stage", "duration_ms", "completed_at_ms"];
  if (!result || !hasExactKeys(result, keys)) return false;
  const { outcome, error_code, failure_stage, duration_ms, completed_at_ms } = result;
  return (
    isOneOf(outcome, RESULT_OUTCOMES) &&
    (outcome === "success"
      ? error_code === null && failure_stage === null
      : isOneOf(error_code, APP_START_ERROR_CODES) && isOneOf(failure_stage, APP_START_STAGES)) &&
    isBoundedInteger(duration_ms, MAX_DURATION_MS) &&
    isDate(completed_at_ms)
  );
}

/** Also reads the three older schemas. Null for anything else. */
export function parseSessionMarker(value: unknown): DesktopReliabilitySessionMarker | null {
  const stored = recordOf(value);
  // A missing or unknown version finds no row: undefined gives NaN, and 5 gives index 4, which is
  // past the end. Both end in null.
  const keys = KEYS[Number(stored?.schema_version) - 1];
  if (!stored || !keys || !hasExactKeys(stored, keys)) return null;
  // The order matters. Defaults come first so that stored fields win, and the version comes last
  // so that an old number does not survive. A version 2 marker keeps its own start fields and
  // takes only the last three defaults. The borrowed crash id merely fills the field, since a
  // start marked as emitted is not told again.
  const marker: Readonly<Record<string, unknown>> = {
    // The oldest sessions had reported their start without a marker.
    app_start_event_id: stored.crash_event_id,
    app_start_started_at_ms: stored.started_at_ms,
    app_start_stage: "ready",
    app_start_result: null,
    app_start_result_emitted: true,
    consent_generation: null,
    gateway_turn_counts_applied: false,
    device_id: null,
    ...stored,
    schema_version: 4,
  };
  const { app_start_started_at_ms, last_observed_at_ms, started_at_ms } = marker;
  // Checks the upgraded marker, so the defaults must pass too. One bad field rejects the whole
  // marker. The wide check of started_at_ms is enough, because it may not exceed
  // last_observed_at_ms, which must be a date.
  const isValid =
    marker.marker_kind === "desktop_reliability_session" &&
    (marker.device_id === null || isDigest(marker.device_id)) &&
    [
      marker.app_session_id,
      marker.crash_event_id,
      marker.recovered_performance_event_id,
      marker.app_start_event_id,
    ].every(isUuidV4) &&
    isSafeTelemetryVersion(marker.app_version) &&
    isTimestamp(started_at_ms) &&
    isDate(last_observed_at_ms) &&
    started_at_ms <= last_observed_at_ms &&
    isDate(app_start_started_at_ms) &&
    app_start_started_at_ms <= last_observed_at_ms &&
    isOneOf(marker.app_start_stage, APP_START_STAGES) &&
    (marker.app_start_result === null || isAppStartResult(marker.app_start_result)) &&
    (marker.crash === null || isCrashFact(marker.crash)) &&
    [
      marker.app_start_result_emitted,
      marker.crash_detected_emitted,
      marker.clean_exit,
      marker.performance_summary_emitted,
      marker.gateway_turn_counts_applied,
    ].every(isBoolean) &&
    (marker.consent_generation === null || typeof marker.consent_generation === "string") &&
    isPerformance(marker.performance);
  return isValid ? (marker as unknown as DesktopReliabilitySessionMarker) : null;
}

/**
 * Gives a new object on each call. Its keys also define what isPerformance accepts.
 */
export function emptyPerformanceSnapshot(): PerformanceSnapshot {
  return {
    turn_count: 0,
    stalled_turn_count: 0,
    stall_count: 0,
    monitored_request_count: 0,
    slow_request_count: 0,
    foreground_duration_ms: 0,
    background_duration_ms: 0,
  };
}

/** The marker with what the gateway has counted for this session, if its own marker is a valid one. */
export function withTurnCounts(
  marker: DesktopReliabilitySessionMarker,
  value: unknown,
): DesktopReliabilitySessionMarker {
  // The flag is set even when the counts are missing or invalid. The caller writes it before it
  // emits anything, so counts that turn up later cannot change an event that is already told.
  const merged = { ...marker, gateway_turn_counts_applied: true };
  const counts = recordOf(value);
  const keys = [
    "schema_version",
    "app_session_id",
    "turn_count",
    "stalled_turn_count",
    "stall_count",
    "last_observed_at_ms",
  ];
  if (!counts || !hasExactKeys(counts, keys)) return merged;
  const { turn_count, stalled_turn_count, stall_count, last_observed_at_ms } = counts;
  // Counts of another session, or last observed before this one started, are refused as a whole.
  // Stalled turns are held to the same two rules as in isPerformance.
  const isValid =
    counts.schema_version === 1 &&
    counts.app_session_id === marker.app_session_id &&
    isBoundedInteger(turn_count, MAX_COUNTER) &&
    isBoundedInteger(stalled_turn_count, Math.min(turn_count, MAX_COUNTER)) &&
    isBoundedInteger(stall_count, MAX_COUNTER) &&
    stalled_turn_count <= stall_count &&
    isDate(last_observed_at_ms) &&
    last_observed_at_ms >= marker.started_at_ms;
  if (!isValid) return merged;
  const { performance } = marker;
  // The counts are added, not replaced, so applying them twice would double them. With 5 turns and
  // 2 stalled here and 3 and 1 from the gateway, the result is 8 and 3. The later of the two
  // observation times wins, which can lengthen the session.
  return {
    ...merged,
    last_observed_at_ms: Math.max(marker.last_observed_at_ms, last_observed_at_ms),
    performance: {
      ...performance,
      turn_count: boundedCount(performance.turn_count + turn_count),
      stalled_turn_count: boundedCount(performance.stalled_turn_count + stalled_turn_count),
      stall_count: boundedCount(performance.stall_count + stall_count),
    },
  };
}

/** Names the kind of crash and the build, never a path, a text or a process. Equal crashes keep equal fingerprints. */
export function crashFingerprint(
  component: CrashComponent,
  errorCode: CrashErrorCode,
  reason: string,
  signature: string,
  appVersion: string,
): string {
  // The order, the line breaks and the first word are all part of the hash. Changing any of them
  // gives the same crash a new fingerprint. The version is in it too, so one crash differs between
  // builds.
  const words = ["pellowmarsh-crash-fingerprint-v1", component, errorCode, reason, signature, appVersion];
  return createHash("sha256").update(words.join("\n")).digest("hex");
}

/**
 * A time that isDate refuses becomes 1970-01-01T00:00:00.000Z, because toISOString throws on an
 * invalid date and would stop the report.
 */
export function utcTimestampFromMs(time: number): string {
  return new Date(isDate(time) ? time : 0).toISOString();
}
