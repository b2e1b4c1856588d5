/*
 * Runs the early spool against real files in a temporary folder that each test gets anew, with an
 * open gate and a fixed time. Events pass through one helper that supplies folder, gate and
 * environment, while markers are checked directly. Most expectations sit on a limit: 512 files, 4
 * MiB or seven days, and the tests step just past it. What a refusal leaves on the disk counts as
 * much as its reason.
 */
import { lstatSync, mkdirSync, rmSync, symlinkSync, utimesSync } from "node:fs";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  canWriteDurableTelemetryMarker,
  DESKTOP_RELIABILITY_SESSION_MARKER_NAME as MARKER,
  spoolEarlyTelemetryEvent,
} from "./early-spool.ts";
import { DesktopTelemetryRuntimeGate } from "./runtime-gate.ts";
import { TelemetryFolder } from "./testing.ts";

const DAY = 24 * 60 * 60 * 1000;
const NOW = Date.UTC(2026, 0, 8);
/**
 * The number fills the first eight digits and the rest has the form of a version 4 UUID, so
 * uuid(7) is 00000007-0000-4000-8000-000000000000.
 */
const uuid = (number: number) => `${String(number).padStart(8, "0")}-0000-4000-8000-000000000000`;
const ready = (id: string) => ({
  event_name: "first_app_ready",
  event_version: 1,
  event_id: id,
  occurred_at_utc: "2026-01-01T00:00:00.000Z",
  source: "desktop",
  app_version: "1.2.3",
  platform: "linux",
  outcome: null,
  error_code: null,
  duration_ms: null,
  consent_scope: "growth",
  notice_version: "growth-v2",
  sample_rate: 1,
  analytics_user_id: uuid(1),
});

let folder: TelemetryFolder;
let gate: DesktopTelemetryRuntimeGate;
beforeEach(() => {
  folder = new TelemetryFolder();
  gate = new DesktopTelemetryRuntimeGate();
  gate.openAfterConsentSync();
});
afterEach(() => folder.remove());

const spool = (event: object, environment: NodeJS.ProcessEnv = {}) =>
  spoolEarlyTelemetryEvent({ ...folder, runtimeGate: gate, environment }, event, NOW);

/** Leaves the gateway a backlog. */
function fill(count: number, bytes = 1): void {
  for (let file = 0; file < count; file++) folder.put("reliability", `backlog-${file}`, "x".repeat(bytes));
}

it("writes an event once, also when the spool is full, and never over another one", () => {
  const event = ready(uuid(7));
  expect(spool(event)).toEqual({ status: "written" });
  expect(folder.readyTexts("growth")).toEqual([JSON.stringify(event)]);
  // With the event itself this makes 512 files, the most that the spool holds. The repeated event
  // still counts as a duplicate, because its file is compared before anything is measured. A new
  // one would be number 513.
  fill(511);
  expect(spool(event)).toEqual({ status: "duplicate" });
  expect(spool(ready(uuid(8)))).toEqual({ status: "dropped", reason: "quota_exceeded" });
  // The id is taken by other bytes. That is found before the quota is looked at, so the reason is
  // not the full spool.
  expect(spool({ ...event, app_version: "1.2.4" })).toEqual({ status: "dropped", reason: "unsafe_path" });
  expect(folder.readyTexts("growth")).toEqual([JSON.stringify(event)]);
  expect(lstatSync(folder.path("growth")).mode & 0o777).toBe(0o700);
});

it.each<[string, string, () => unknown]>([
  ["the gate is closed", "consent_blocked", () => gate.close()],
  ["the user has declined", "consent_blocked", () => folder.decline()],
  ["the mirror is missing", "consent_blocked", () => rmSync(folder.consentMirrorPath)],
  ["the event says more than it may", "invalid_event", () => ({ message: "private" })],
  ["the environment forbids it", "consent_blocked", () => ({ DO_NOT_TRACK: " Yes " })],
])("leaves no trace when %s", (_, reason, prepare) => {
  // What a case returns serves twice: as the environment, and, if it has a message, as an extra
  // field of the event.
  const more = (prepare() ?? {}) as Record<string, string>;
  const result = spool("message" in more ? { ...ready(uuid(1)), ...more } : ready(uuid(1)), more);
  expect(result).toEqual({ status: "dropped", reason });
  expect(() => lstatSync(folder.spoolRoot)).toThrow();
});

it("takes nothing through a link, or beside a folder", () => {
  symlinkSync(folder.telemetryDirectory, folder.spoolRoot);
  expect(spool(ready(uuid(1)))).toEqual({ status: "dropped", reason: "unsafe_path" });
  rmSync(folder.spoolRoot);
  // The folder lies in the other scope than the event, yet stops it, since both scopes are
  // measured together.
  mkdirSync(folder.path("reliability", "folder"), { recursive: true });
  expect(spool(ready(uuid(1)))).toEqual({ status: "dropped", reason: "unsafe_path" });
  expect(canWriteDurableTelemetryMarker(folder.spoolRoot, MARKER, 1, NOW)).toBe(false);
});

it("forgets after a week what nobody fetches, but no marker", () => {
  const names = [`${uuid(1)}.ready`, `${uuid(2)}.processing.9`, "some.tmp", MARKER, "a stranger's"];
  for (const [index, name] of names.entries()) {
    const path = folder.put("reliability", name, "{}");
    // The first file is exactly seven days old and stays, because only a greater age counts. The
    // others are one millisecond past it.
    const age = index === 0 ? 7 * DAY : 7 * DAY + 1;
    utimesSync(path, (NOW - age) / 1000, (NOW - age) / 1000);
  }
  expect(spool(ready(uuid(3)))).toEqual({ status: "written" });
  expect(folder.names()).toEqual([MARKER, `${uuid(1)}.ready`, "a stranger's"].sort());
});

it("counts a marker with room to grow, and lets an old one be replaced in a full spool", () => {
  const can = (name: string, bytes: number) =>
    canWriteDurableTelemetryMarker(folder.spoolRoot, name, bytes, NOW);
  folder.put("reliability", MARKER, "x".repeat(10_000));
  const other = `.desktop-reliability-recovery-${uuid(1)}.tmp`;
  // The first marker counts as 32,768 bytes, not 10,000. With this file, exactly 32,768 bytes
  // remain: enough for a second marker of one byte, but not for one of 32,769.
  fill(1, 4 * 1024 * 1024 - 2 * 32_768);
  expect([can(other, 1), can(other, 32_769), can("other.tmp", 1)]).toEqual([true, false, false]);
  // Now there are 601 files. The old marker may still be replaced, as 10,000 and 20,000 bytes both
  // count as 32,768; a new marker would add a file.
  fill(600);
  expect([can(MARKER, 20_000), can(other, 1)]).toEqual([true, false]);
});
