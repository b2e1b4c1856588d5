/*
 * Checks the event validator from both sides. Three valid events, one each for an application
 * start, an update and a performance summary, share a common base. Accepted cases vary them within
 * their contracts, and refused cases break them and expect the message of the rule that fails
 * first.
 */
import { expect, it } from "vitest";
import { validateDesktopEarlyTelemetryEvent } from "./telemetry-events.ts";

const ID = "00000000-0000-4000-8000-000000000000";
const common = {
  event_version: 1,
  event_id: ID,
  occurred_at_utc: "2025-01-05T10:00:00.000Z",
  source: "desktop",
  app_version: "1.2.3+source.abc",
  platform: "linux",
  consent_scope: "reliability",
  notice_version: "reliability-v1",
  sample_rate: 0.5,
  app_session_id: ID,
};
/**
 * The duration is the largest accepted one; a refused case below adds a single millisecond.
 */
const start = {
  ...common,
  event_name: "app_start_result",
  outcome: "fail",
  error_code: "internal_error",
  duration_ms: 31_536_000_000,
  failure_stage: "ready",
};
const update = {
  ...common,
  event_name: "update_result",
  source: "updater",
  outcome: "success",
  error_code: null,
  duration_ms: 1,
  update_stage: "check",
  old_version: "1.0.0",
  new_version: "1.1.0",
  result: "available",
};
/**
 * The numbers sit on their limits: 60 + 40 ms fills the total of 100, and one stall matches one
 * stalled turn. Raising the foreground to 61 makes 101, which is refused.
 */
const summary = {
  ...common,
  event_name: "performance_summary",
  outcome: "success",
  error_code: null,
  duration_ms: 100,
  sample_rate: 1,
  summary_kind: "recovered_abnormal",
  coverage: "partial",
  turn_count: 2,
  stalled_turn_count: 1,
  stall_count: 1,
  monitored_request_count: 2_147_483_647,
  slow_request_count: 0,
  foreground_duration_ms: 60,
  background_duration_ms: 40,
  stall_threshold_ms: 15_000,
  slow_request_threshold_ms: 30_000,
};

it.each([
  start,
  { ...start, outcome: "success", error_code: null, failure_stage: null },
  { ...start, device_id: "a".repeat(64) },
  update,
  { ...update, outcome: "fail", error_code: "manifest_invalid", result: null },
  { ...update, update_stage: "install", result: null },
  summary,
])("accepts what keeps its contract: %j", (event) => {
  // Compares by identity, so a validator that returned an equal copy would fail here.
  expect(validateDesktopEarlyTelemetryEvent(event)).toBe(event);
});

// The name toString is inherited by plain objects and must not count as a contract. A device_id of
// null differs from a missing one: the key is allowed, but its value fails. Replacing the first 8
// of the ID puts a capital A in the UUID's variant position. February 30 has the right form but is
// no real date.
it.each<[string, object]>([
  ["event is not owned by the desktop shell", { ...start, event_name: "toString" }],
  ["event does not match its closed field set", { ...start, prompt: "private" }],
  ["device id must be a lowercase SHA256 digest", { ...start, device_id: null }],
  ["event id must be UUIDv4", { ...start, event_id: ID.replace("8", "A") }],
  ["event timestamp must be UTC", { ...start, occurred_at_utc: "2025-02-30T10:00:00.000Z" }],
  ["event timestamp must be UTC", { ...start, occurred_at_utc: "2025-01-05T10:00:00Z" }],
  ["reported app version is invalid", { ...start, app_version: "1".repeat(65) }],
  ["event sample rate is invalid", { ...start, sample_rate: 0 }],
  ["app start duration is invalid", { ...start, duration_ms: 31_536_000_001 }],
  ["successful results cannot include an error code", { ...start, outcome: "success" }],
  ["failed results require a closed error code", { ...start, error_code: "ENOENT: /home/me" }],
  ["failed app start requires a closed failure stage", { ...start, failure_stage: null }],
  ["available update requires a new version", { ...update, new_version: null }],
  ["only update checks can include a result", { ...update, update_stage: "install" }],
  ["stall count is lower than stalled turn count", { ...summary, stall_count: 0 }],
  ["performance counter is invalid", { ...summary, turn_count: 1.5 }],
  ["foreground and background durations exceed total duration", { ...summary, foreground_duration_ms: 61 }],
  ["recovered summary coverage is invalid", { ...summary, coverage: "complete" }],
])("refuses: %s", (message, event) => {
  // Given a string, toThrow asks only that the error's message contains it.
  expect(() => validateDesktopEarlyTelemetryEvent(event)).toThrow(message);
});
