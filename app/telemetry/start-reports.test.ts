/*
 * Checks how StartReports turns starts of the application and of its gateway into recorded
 * results. A fake clock gives exact durations, and mocks take the place of the reliability and
 * growth recorders. The tests set a stage, move the clock, finish the start, and then compare the
 * recorded words.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { FakeClock } from "../../hosts/memory/fake-clock.ts";
import { DesktopStartupError } from "../core/startup-error.ts";
import type { DesktopAppStartResultInput, DesktopGatewayStartResultInput } from "./reports.ts";
import { StartReports } from "./start-reports.ts";

const recordAppStartResult = vi.fn<(result: DesktopAppStartResultInput) => void>();
const recordGatewayStartResult = vi.fn<(result: DesktopGatewayStartResultInput) => void>();
const recordFirstAppReady = vi.fn();
let clock: FakeClock;
let reports: StartReports;
beforeEach(() => {
  vi.clearAllMocks();
  clock = new FakeClock();
  // The process start is the clock's present time, so an application start lasts exactly as long
  // as a test advances the clock.
  reports = new StartReports({
    clock,
    processStartedAtMs: clock.wall(),
    reliability: { observeAppStartStage: () => {}, recordAppStartResult, recordGatewayStartResult },
    growth: { recordFirstAppReady },
  });
});

/**
 * Used in two rows below: inside a DesktopStartupError its code decides and gives profile_in_use,
 * while in a plain Error these words give spawn_failed.
 */
const EXITED = "gateway exited code=1 signal=null";

// The superseded row also speaks of ownership, and shows that cancellation is matched first. The
// last row matches no pattern, so the stage control_ui decides and gives renderer_load_failed.
it.each([
  [new DesktopStartupError("keychain_unavailable", "Cancelled by its owner."), "fail keychain_unavailable"],
  [
    new DesktopStartupError("profile_in_use", `${EXITED}\n\nQuit every Pellowmarsh app.`),
    "fail profile_in_use",
  ],
  [
    new DesktopStartupError("gateway_not_ready", "Gateway did not become ready at x"),
    "timeout health_timeout",
  ],
  [new Error("The ownership check was superseded."), "cancel startup_cancelled"],
  [new Error("Gateway ownership verification did not complete."), "fail ownership_unverified"],
  [new Error("Configured gateway is not healthy: x"), "timeout health_timeout"],
  [new Error(EXITED), "fail spawn_failed"],
  ["anything", "fail renderer_load_failed"],
])("calls %s: %s", async (failure, expected) => {
  reports.observeAppStartStage("control_ui");
  await clock.advance(1500);
  reports.finishAppStartFailure(failure);
  // This success comes second, so it adds no start result, yet it still reports the first ready
  // application.
  reports.finishAppStartSuccess();
  const [outcome, errorCode] = expected.split(" ");
  const result = { outcome, errorCode, failureStage: "control_ui", durationMs: 1500 };
  expect(recordAppStartResult.mock.calls).toEqual([[result]]);
  // The application became ready all the same.
  expect(recordFirstAppReady).toHaveBeenCalledOnce();
});

it("tells one result for a gateway start, over all its tries", async () => {
  const attempt = reports.createGatewayStartTelemetryAttempt();
  // No attempt is set yet, so this call changes nothing.
  reports.beginGatewayStartTelemetry("spawned", "spawn");
  reports.gatewayStartTelemetryAttempt = attempt;
  reports.beginGatewayStartTelemetry("spawned", "spawn");
  reports.advanceGatewayStartTelemetry("spawn", "spawn_failed");
  await clock.advance(1000);
  // The second try clears the spawn_failed hint but keeps the first start time, hence 1000 + 1000
  // = 2000 ms.
  reports.beginGatewayStartTelemetry("spawned", "spawn");
  reports.advanceGatewayStartTelemetry("health");
  await clock.advance(1000);
  reports.finishGatewayStartTelemetry(attempt);
  // The attempt is already finished, so this late error is not recorded.
  reports.finishGatewayStartTelemetry(attempt, new Error("later"));
  const success = { outcome: "success", failureStage: null, errorCode: null, startupMode: "spawned" };
  expect(recordGatewayStartResult.mock.calls).toEqual([[{ ...success, durationMs: 2000 }]]);
});

it.each([
  [new Error("Gateway ownership is unclear."), "fail spawn_failed"],
  [new DesktopStartupError("gateway_not_ready", "…"), "fail spawn_failed"],
  [new Error("Desktop startup was superseded."), "cancel startup_cancelled"],
])("believes whoever saw the gateway fail, but nobody after %s: %s", (failure, expected) => {
  const attempt = reports.createGatewayStartTelemetryAttempt();
  reports.gatewayStartTelemetryAttempt = attempt;
  reports.beginGatewayStartTelemetry("spawned", "health");
  // The hint beats both the word "ownership" and the code gateway_not_ready, which alone would
  // give a timeout. Only the superseded start overrides it. The stage moves from health to spawn
  // and stays so in all three rows.
  reports.advanceGatewayStartTelemetry("spawn", "spawn_failed");
  reports.finishGatewayStartTelemetry(attempt, failure);
  const [outcome, errorCode] = expected.split(" ");
  expect(recordGatewayStartResult.mock.calls[0]?.[0]).toMatchObject({
    outcome,
    errorCode,
    failureStage: "spawn",
  });
});
