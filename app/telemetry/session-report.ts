/**
 * Reports a session from its marker: how the start went, a crash, and how it ran. Each step is in the marker before the next
 * begins, so that a report can break off anywhere and go on later with the same events.
 */
import type { PerformanceSnapshot } from "./performance-accumulator.ts";
import { type ReliabilityEventHead, type ReliabilityFiles, recoveryMarkerName } from "./reliability-files.ts";
import {
  type CrashFact,
  crashFingerprint,
  type DesktopReliabilitySessionMarker,
  type PersistedAppStartResult,
  utcTimestampFromMs,
  withTurnCounts,
} from "./session-marker.ts";
import { DESKTOP_SLOW_REQUEST_THRESHOLD_MS, DESKTOP_STALL_THRESHOLD_MS } from "./telemetry-words.ts";
import { boundedDuration } from "./value-forms.ts";

/**
 * Goes as far as it can, and removes the marker when everything is told. A session that ends right now leaves its crash for
 * the next start.
 */
export function reportSession(
  files: ReliabilityFiles,
  found: DesktopReliabilitySessionMarker,
  { name, leavesCrash = false }: { readonly name?: string; readonly leavesCrash?: boolean } = {},
): void {
  let marker = found;
  const keep = (change: Partial<DesktopReliabilitySessionMarker>) => {
    marker = { ...marker, ...change };
    return files.writeSession(marker, name);
  };
  // The counts are fixed before any event names them.
  if (!marker.gateway_turn_counts_applied) {
    if (!keep(withTurnCounts(marker, files.readTurns(marker.app_session_id)))) return;
  }
  if (!marker.app_start_result && !marker.app_start_result_emitted) {
    if (!keep({ app_start_result: brokenOffStart(marker) })) return;
  }
  if (!marker.app_start_result_emitted) {
    if (!emitAppStartResult(files, marker) || !keep({ app_start_result_emitted: true })) return;
  }
  const hasCrashed = marker.crash !== null || !marker.clean_exit;
  if (hasCrashed && !marker.crash_detected_emitted && !leavesCrash) {
    if (!emitCrash(files, marker) || !keep({ crash_detected_emitted: true })) return;
  }
  if (!marker.performance_summary_emitted) {
    if (!emitPerformanceSummary(files, marker) || !keep({ performance_summary_emitted: true })) return;
  }
  if (hasCrashed && !marker.crash_detected_emitted) return;
  files.removeSession(name);
  files.removeTurns(marker.app_session_id);
}

/** Answers whether it will reach the gateway. */
export function emitAppStartResult(
  files: ReliabilityFiles,
  marker: DesktopReliabilitySessionMarker,
): boolean {
  const result = marker.app_start_result;
  if (!result) return false;
  const head = headOf(marker, "app_start_result", marker.app_start_event_id, result.completed_at_ms);
  return files.emit(head, {
    outcome: result.outcome,
    error_code: result.error_code,
    duration_ms: result.duration_ms,
    app_session_id: marker.app_session_id,
    failure_stage: result.failure_stage,
  });
}

function headOf(
  { app_version, device_id }: DesktopReliabilitySessionMarker,
  event_name: string,
  event_id: string,
  time: number,
): ReliabilityEventHead {
  const occurred_at_utc = utcTimestampFromMs(time);
  return { event_name, event_id, occurred_at_utc, source: "desktop", app_version, device_id };
}

/** The session ended before its start did: the user quit, or it crashed. */
function brokenOffStart(marker: DesktopReliabilitySessionMarker): PersistedAppStartResult {
  const isCancelled = marker.clean_exit && !marker.crash;
  return {
    outcome: isCancelled ? "cancel" : "fail",
    error_code: isCancelled ? "startup_cancelled" : "internal_error",
    failure_stage: marker.app_start_stage,
    duration_ms: boundedDuration(marker.last_observed_at_ms - marker.app_start_started_at_ms),
    completed_at_ms: marker.last_observed_at_ms,
  };
}

function emitCrash(files: ReliabilityFiles, marker: DesktopReliabilitySessionMarker): boolean {
  const crash = marker.crash ?? unseenCrash(marker);
  const head = headOf(marker, "app_crash_detected", marker.crash_event_id, Date.parse(crash.occurred_at_utc));
  return files.emit(head, {
    outcome: "detected",
    error_code: crash.error_code,
    duration_ms: null,
    app_session_id: marker.app_session_id,
    component: crash.component,
    error_fingerprint: crash.error_fingerprint,
    runtime_ms: crash.runtime_ms,
  });
}

/** No crash was noted, but the session never ended. */
function unseenCrash(marker: DesktopReliabilitySessionMarker): CrashFact {
  const kind = ["unknown", "stale_session_marker"] as const;
  return {
    component: kind[0],
    error_code: kind[1],
    error_fingerprint: crashFingerprint(...kind, "unknown", "unknown", marker.app_version),
    occurred_at_utc: utcTimestampFromMs(marker.last_observed_at_ms),
    runtime_ms: sessionDuration(marker),
  };
}

function sessionDuration({ last_observed_at_ms, started_at_ms }: DesktopReliabilitySessionMarker): number {
  return boundedDuration(last_observed_at_ms - started_at_ms);
}

function emitPerformanceSummary(files: ReliabilityFiles, marker: DesktopReliabilitySessionMarker): boolean {
  const id = marker.recovered_performance_event_id;
  const duration = sessionDuration(marker);
  const performance = clampPerformanceToDuration(marker.performance, duration);
  return files.emit(headOf(marker, "performance_summary", id, marker.last_observed_at_ms), {
    outcome: "success",
    error_code: null,
    duration_ms: duration,
    app_session_id: marker.app_session_id,
    summary_kind: marker.clean_exit ? "session_end" : "recovered_abnormal",
    coverage: marker.clean_exit ? "complete" : "partial",
    turn_count: performance.turn_count,
    stalled_turn_count: performance.stalled_turn_count,
    stall_count: performance.stall_count,
    monitored_request_count: performance.monitored_request_count,
    slow_request_count: performance.slow_request_count,
    foreground_duration_ms: performance.foreground_duration_ms,
    background_duration_ms: performance.background_duration_ms,
    stall_threshold_ms: DESKTOP_STALL_THRESHOLD_MS,
    slow_request_threshold_ms: DESKTOP_SLOW_REQUEST_THRESHOLD_MS,
  });
}

/** The counts of a marker agree among themselves; only the times can add up to more than the session, after a clock was set. */
function clampPerformanceToDuration(performance: PerformanceSnapshot, duration: number): PerformanceSnapshot {
  const foreground = Math.min(performance.foreground_duration_ms, duration);
  const background = Math.min(performance.background_duration_ms, duration - foreground);
  return { ...performance, foreground_duration_ms: foreground, background_duration_ms: background };
}

/** Reports the sessions that wait, oldest first, and removes files that belong to no session. */
export function reportEarlierSessions(files: ReliabilityFiles, runningSession: string): void {
  const waiting = files.waitingSessions.map(recoveryMarkerName).flatMap((name) => {
    const marker = files.readSession(name);
    if (!marker) files.removeSession(name);
    return marker ? [{ name, marker }] : [];
  });
  waiting.sort((a, b) => a.marker.last_observed_at_ms - b.marker.last_observed_at_ms);
  for (const { name, marker } of waiting) reportSession(files, marker, { name });

  // A gateway that outlives the application may count turns for a session that was told long ago.
  const known = [runningSession, files.readSession()?.app_session_id, ...files.waitingSessions];
  for (const id of files.countedSessions) if (!known.includes(id)) files.removeTurns(id);
}
