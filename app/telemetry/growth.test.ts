/*
 * Plays several starts of the application against one folder: each start has a new gate and a new
 * telemetry object, so only the files, the clock and a receipt passed on by hand link them. The
 * tests read the spool to see what was told, and the state files to see who is followed. Removing
 * or spoiling single files stands for a start that was cut off or a state that can't be trusted.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { FakeClock } from "../../hosts/memory/fake-clock.ts";
import type { TelemetryScopeConsent } from "../profile/config-toml/telemetry-consent.ts";
import { DesktopGrowthTelemetry } from "./growth.ts";
import { DesktopTelemetryRuntimeGate } from "./runtime-gate.ts";
import { TelemetryFolder } from "./testing.ts";

const HOME = "/home";
const ALLOWED: TelemetryScopeConsent = { enabled: true, noticeVersion: "growth-v2", consentedAtUtc: null };

let folder: TelemetryFolder;
let clock: FakeClock;
beforeEach(() => {
  folder = new TelemetryFolder();
  clock = new FakeClock();
});
afterEach(() => folder.remove());

/** A start of the application, up to its look at the profile. */
function start(stableCode: string, importedOrMigrated = false): DesktopGrowthTelemetry {
  const runtimeGate = new DesktopTelemetryRuntimeGate();
  // Without an open gate no milestone would be recorded, whatever the consent.
  runtimeGate.openAfterConsentSync();
  const growth = new DesktopGrowthTelemetry({
    clock,
    appVersion: "1.2.3",
    environment: {},
    platform: "linux",
    runtimeGate,
    deviceId: () => null,
  });
  growth.observeProfileInspection({ profileKey: HOME, stableCode, importedOrMigrated });
  return growth;
}

const told = () =>
  folder
    .ready("growth")
    .map(({ event_name }) => event_name)
    .sort();
/**
 * Maps a short name to its state file: "cohort" becomes growth_cohort.json.
 */
const state = (name: string) => join(folder.telemetryDirectory, `growth_${name}.json`);

it("follows a new user from the set-up to the first ready application, once", async () => {
  folder.decline();
  const first = start("fresh_profile");
  // Consent is still off, so this leaves the user unfollowed but keeps the profile a fresh
  // candidate. The receipt below depends on that.
  first.synchronize(HOME, folder, null);
  expect(existsSync(state("cohort"))).toBe(false);
  const receipt = first.prepareOnboardingReceipt(HOME, ALLOWED);
  expect(first.prepareOnboardingReceipt("/other", ALLOWED)).toBeNull();

  // The application dies when the settings are saved: the receipt among them tells the next start.
  await clock.advance(60_000);
  folder.grant();
  // The profile no longer looks fresh. Only the receipt can make this user a new one, and
  // synchronizing already tells the onboarding milestone from it.
  const second = start("canonical_workspace");
  second.synchronize(HOME, folder, receipt);
  // Changes nothing: the milestone is already enqueued, so one event is expected and not two.
  second.recordOnboardingCompleted();
  second.recordFirstAppReady();
  const events = folder.ready("growth");
  expect(told()).toEqual(["first_app_ready", "onboarding_result"]);
  expect(events.map(({ analytics_user_id }) => analytics_user_id)).toEqual(
    Array(2).fill(JSON.parse(readFileSync(state("identity"), "utf8")).value),
  );
  // The event carries the time of the receipt, not that of the second start a minute later.
  expect(events.find(({ outcome }) => outcome === "completed")?.occurred_at_utc).toBe(
    receipt?.completed_at_utc,
  );

  // With the spool emptied, anything told a second time would show up as a new file.
  rmSync(folder.spoolRoot, { recursive: true });
  const third = start("canonical_workspace");
  third.synchronize(HOME, folder, receipt);
  third.recordFirstAppReady();
  expect(told()).toEqual([]);
});

it("keeps an event with its id until the spool takes it", () => {
  // Fills the whole byte quota, so that even a small event is dropped and its milestone stays
  // pending.
  folder.put("growth", "backlog", "x".repeat(4 * 1024 * 1024));
  const first = start("fresh_profile");
  first.synchronize(HOME, folder, null);
  first.recordFirstAppReady();
  const { first_app_ready } = JSON.parse(readFileSync(state("desktop_milestones"), "utf8"));
  expect([first_app_ready.status, told()]).toEqual(["pending", []]);
  rmSync(folder.path("growth", "backlog"));
  // Synchronizing alone sends the pending event. The stored one is handed over unchanged, so the
  // comparison covers its id and time too.
  start("canonical_workspace").synchronize(HOME, folder, null);
  expect(folder.ready("growth")).toEqual([first_app_ready.event]);
});

it("makes the missing id of a user whose first start was cut off, and follows nobody without a beginning", () => {
  start("fresh_profile").synchronize(HOME, folder, null);
  // The cohort file remains, as after a crash between the two writes. It is enough to go on with a
  // new id.
  rmSync(state("identity"));
  const next = start("canonical_workspace");
  next.synchronize(HOME, folder, null);
  next.recordFirstAppReady();
  expect(told()).toEqual(["first_app_ready"]);

  // Now the reverse: an id without a cohort. Even a fresh profile isn't followed then.
  rmSync(state("cohort"));
  rmSync(state("desktop_milestones"));
  rmSync(folder.spoolRoot, { recursive: true });
  const stranger = start("fresh_profile");
  stranger.synchronize(HOME, folder, null);
  stranger.recordFirstAppReady();
  expect(told()).toEqual([]);
});

it.each<[string, () => void]>([
  ["an imported profile", () => start("fresh_profile", true).synchronize(HOME, folder, null)],
  ["a profile that was there before", () => start("canonical_workspace").synchronize(HOME, folder, null)],
  [
    "a user who allows it only later",
    () => {
      folder.decline();
      const growth = start("fresh_profile");
      growth.synchronize(HOME, folder, null);
      // Records nothing without a followed user, but ends the candidacy. So the consent that comes
      // afterwards finds no new user.
      growth.recordFirstAppReady();
      folder.grant();
      growth.synchronize(HOME, folder, null);
    },
  ],
  [
    "files that it cannot read",
    () => {
      // An object without the expected keys counts as unreadable, not as missing; otherwise a new
      // id would be written over it.
      writeFileSync(state("identity"), "{}");
      start("fresh_profile").synchronize(HOME, folder, null);
      expect(readFileSync(state("identity"), "utf8")).toBe("{}");
    },
  ],
])("does not follow %s", (_, run) => {
  run();
  expect(existsSync(state("cohort"))).toBe(false);
});
