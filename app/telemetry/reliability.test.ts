import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { FakeClock } from "../../hosts/memory/fake-clock.ts";
import { isDurableTelemetryMarker } from "./early-spool.ts";
import { DesktopReliabilityTelemetry } from "./reliability.ts";
import { DesktopTelemetryRuntimeGate } from "./runtime-gate.ts";
import type { DesktopTelemetryEvent } from "./telemetry-events.ts";
import { TelemetryFolder } from "./testing.ts";

/** After this many changes of files the process is dead: nothing that it does reaches the disk any more. */
let changesLeft = Number.POSITIVE_INFINITY;
let isDiskFull = false;
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const mortal = <F extends (...words: never[]) => unknown>(change: F) =>
    ((...words: Parameters<F>) => {
      if (changesLeft <= 0) throw new Error("killed");
      changesLeft -= 1;
      return change(...words);
    }) as F;
  return {
    ...fs,
    // Nobody cuts the power here.
    fsyncSync: () => {},
    mkdirSync: mortal(fs.mkdirSync),
    openSync: mortal(fs.openSync),
    renameSync: mortal(fs.renameSync),
    rmSync: mortal(fs.rmSync),
    writeFileSync: mortal((...words: Parameters<typeof fs.writeFileSync>) => {
      if (isDiskFull) throw new Error("ENOSPC");
      fs.writeFileSync(...words);
    }),
  };
});

const SECOND = 1000;
const SESSION = ".desktop-reliability-session.tmp";

let folder: TelemetryFolder;
let clock: FakeClock;
let gate: DesktopTelemetryRuntimeGate;
beforeEach(() => {
  folder = new TelemetryFolder();
  clock = new FakeClock();
  gate = new DesktopTelemetryRuntimeGate();
  gate.openAfterConsentSync();
});
afterEach(() => {
  changesLeft = Number.POSITIVE_INFINITY;
  isDiskFull = false;
  folder.remove();
});

/** A start of the application. Without `finishSession`, it was killed. */
function start(appVersion = "1.0.0", paths: TelemetryFolder = folder): DesktopReliabilityTelemetry {
  const reliability = new DesktopReliabilityTelemetry({
    clock,
    appVersion,
    telemetryAppVersion: appVersion,
    environment: {},
    platform: "linux",
    processStartedAtMs: clock.wall(),
    runtimeGate: gate,
    deviceId: () => "d".repeat(64),
  });
  reliability.synchronize(paths);
  return reliability;
}

const SUCCESS = { outcome: "success", durationMs: 5, failureStage: null, errorCode: null } as const;
const RENDERER_CRASH = {
  component: "desktop_renderer",
  errorCode: "renderer_crashed",
  reason: "crashed",
} as const;

/** One line for each event. */
function told(from = folder): string[] {
  const line = (event: DesktopTelemetryEvent) =>
    [event.event_name, event.update_stage, event.outcome, event.error_code ?? event.summary_kind]
      .filter(Boolean)
      .join(" ");
  return from.ready().map(line).sort();
}
const summary = () => folder.ready().find(({ event_name }) => event_name === "performance_summary");

const turns = (session: string, turn_count: number) =>
  folder.put(
    "reliability",
    `.desktop-reliability-turns-${session}.tmp`,
    JSON.stringify({
      schema_version: 1,
      app_session_id: session,
      turn_count,
      stalled_turn_count: 0,
      stall_count: 0,
      last_observed_at_ms: clock.wall(),
    }),
  );
const sessionId = (): string => JSON.parse(folder.text("reliability", SESSION)).app_session_id;

it("tells how a start went and how the session ran, and leaves nothing behind", async () => {
  const reliability = start();
  reliability.setForeground(true);
  await clock.advance(20 * SECOND);
  reliability.beginStall();
  await clock.advance(15 * SECOND);
  reliability.endStall();
  reliability.recordAppStartResult(SUCCESS);
  reliability.recordAppStartResult({ ...SUCCESS, outcome: "cancel" });
  reliability.recordMonitoredRequest(30 * SECOND);
  turns(sessionId(), 3);
  reliability.finishSession();
  expect(told()).toEqual(["app_start_result success", "performance_summary success session_end"]);
  expect(summary()).toMatchObject({
    duration_ms: 35 * SECOND,
    foreground_duration_ms: 35 * SECOND,
    stall_count: 1,
    slow_request_count: 1,
    turn_count: 3,
    device_id: "d".repeat(64),
  });
  expect(folder.names().filter((name) => !name.endsWith(".ready"))).toEqual([]);
});

it("tells of the start no more once the gateway has taken the report, however often the consent is checked", () => {
  const reliability = start();
  reliability.recordAppStartResult(SUCCESS);
  expect(told()).toEqual(["app_start_result success"]);
  for (const name of folder.names()) if (name.endsWith(".ready")) rmSync(folder.path("reliability", name));
  reliability.synchronize(folder);
  expect(told()).toEqual([]);
});

it("has the next start tell of a session that never ended, once", async () => {
  const killed = start();
  killed.observeAppStartStage("gateway_health");
  turns(sessionId(), 2);
  // The clock is set back, and the gateway outlives the application.
  clock.shiftWall(-60 * SECOND);
  killed.recordCrash(RENDERER_CRASH);
  killed.recordCrash({ ...RENDERER_CRASH, errorCode: "renderer_killed" });
  const before = sessionId();
  start();
  const late = turns(before, 9);
  start().finishSession();
  expect(told().filter((line) => !line.includes("cancel"))).toEqual([
    "app_crash_detected detected renderer_crashed",
    "app_crash_detected detected stale_session_marker",
    "app_start_result fail internal_error",
    "app_start_result fail internal_error",
    "performance_summary success recovered_abnormal",
    "performance_summary success recovered_abnormal",
    "performance_summary success session_end",
  ]);
  const first = folder.ready().filter(({ app_session_id }) => app_session_id === before);
  expect(first.map(({ failure_stage, turn_count }) => failure_stage ?? turn_count)).toContain(
    "gateway_health",
  );
  expect(first.find(({ turn_count }) => turn_count !== undefined)?.turn_count).toBe(2);
  expect(folder.names()).not.toContain(late.split("/").at(-1));
});

it.each<[string, () => void]>([
  ["the user had declined", () => folder.decline()],
  ["the gate was closed", () => gate.close()],
  [
    "the disk was full",
    () => {
      isDiskFull = true;
    },
  ],
])("takes no orderly end for a crash because %s", (_, refuse) => {
  const reliability = start();
  reliability.recordAppStartResult(SUCCESS);
  refuse();
  reliability.finishSession();
  expect(folder.names()).not.toContain(SESSION);
});

it("keeps a real crash until it may be told", () => {
  const reliability = start();
  reliability.recordAppStartResult(SUCCESS);
  reliability.recordCrash(RENDERER_CRASH);
  folder.decline();
  reliability.finishSession();
  folder.grant();
  start();
  expect(told()).toContain("app_crash_detected detected renderer_crashed");
});

it("ends the session in order when another grant takes the place of its own", async () => {
  const reliability = start();
  reliability.setForeground(true);
  await clock.advance(10 * SECOND);
  folder.grant("2026-01-01T00:00:00.123456Z");
  reliability.observeAppStartStage("ready");
  reliability.recordAppStartResult(SUCCESS);
  reliability.finishSession();
  expect(told()).toEqual([
    "app_start_result success",
    "performance_summary success session_end",
    "performance_summary success session_end",
  ]);
});

it("counts no time without consent", async () => {
  const reliability = start();
  reliability.setForeground(true);
  await clock.advance(10 * SECOND);
  reliability.beginStall();
  folder.decline();
  reliability.setForeground(false);
  await clock.advance(60 * SECOND);
  reliability.setForeground(true);
  folder.grant();
  reliability.endStall();
  await clock.advance(5 * SECOND);
  reliability.finishSession();
  expect(summary()).toMatchObject({
    foreground_duration_ms: 15 * SECOND,
    background_duration_ms: 0,
    stall_count: 0,
  });
});

it.each([
  [true, ["app_start_result success", "performance_summary success session_end"]],
  [false, ["app_start_result success"]],
])(
  "leaves the old place in order when the profile's telemetry moves, and both allow it: %s",
  (isAllowed, old) => {
    const next = new TelemetryFolder();
    if (!isAllowed) next.decline();
    const reliability = start();
    reliability.recordAppStartResult(SUCCESS);
    reliability.synchronize(next);
    reliability.finishSession();
    expect(told()).toEqual(old);
    expect(folder.names()).not.toContain(SESSION);
    expect(told(next)).toEqual(isAllowed ? ["performance_summary success session_end"] : []);
    next.remove();
  },
);

const update = (run: () => void) => {
  const before = start("1.0.0");
  before.recordAppStartResult(SUCCESS);
  before.markUpdateHandoff("1.1.0");
  before.finishSession();
  run();
  return told().filter((line) => line.startsWith("update"));
};

it.each<[string, readonly string[], () => void]>([
  [
    "installed and ready",
    ["update_result install success", "update_result restart success"],
    () => {
      const after = start("1.1.0");
      // The gateway publishes the consent while the new version starts.
      folder.grant("2026-01-01T00:00:00Z");
      after.recordAppStartResult(SUCCESS);
    },
  ],
  [
    "not installed",
    ["update_result install fail version_unchanged", "update_result restart fail version_unchanged"],
    () => void start("1.0.0"),
  ],
  [
    "installed, and then crashed",
    ["update_result install success", "update_result restart fail restart_not_ready"],
    () => {
      start("1.1.0");
      start("1.1.0");
    },
  ],
  [
    "installed, and quit before it was ready",
    ["update_result install success", "update_result restart fail restart_not_ready"],
    () => start("1.1.0").finishSession(),
  ],
])("follows an update over the restart: %s", (_, expected, run) => {
  expect(update(run).sort()).toEqual(expected);
  expect(folder.names()).not.toContain(".desktop-update-transition.tmp");
});

it("goes on with the same events wherever a report is broken off, also under another version", () => {
  const crashed = start("1.0.0");
  crashed.markUpdateHandoff("1.1.0");
  crashed.recordCrash(RENDERER_CRASH);
  turns(sessionId(), 7);
  const session = sessionId();
  const left = mkdtempSync(join(tmpdir(), "left-"));
  cpSync(folder.telemetryDirectory, left, { recursive: true });

  /** Has one process report until it is killed, and another one go on. */
  const report = (changes: number) => {
    rmSync(folder.spoolRoot, { recursive: true });
    cpSync(left, folder.telemetryDirectory, { recursive: true });
    changesLeft = changes;
    start("1.1.0");
    const isWhole = changesLeft > 0;
    changesLeft = Number.POSITIVE_INFINITY;
    start("1.2.0").finishSession();
    const texts = folder.readyTexts().filter((text) => text.includes(session));
    return { isWhole, told: texts.filter((text) => !text.includes("update_result")), all: texts.length };
  };
  const { told, all } = report(1000);
  expect([told.length, all]).toEqual([3, 4]);
  let kills = 0;
  for (let result = report(0); !result.isWhole; result = report(kills)) {
    expect(result).toEqual({ isWhole: false, told, all });
    expect(folder.names().filter(isDurableTelemetryMarker)).toEqual([]);
    kills += 1;
  }
  expect(kills).toBeGreaterThan(50);
  rmSync(left, { recursive: true });
});
