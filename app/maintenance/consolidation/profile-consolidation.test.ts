import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import { DesktopProfiles, recoveryProfilePaths } from "../../core/profile-paths.ts";
import { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { UnansweredSetupFile } from "../../profile/settings/unanswered-setup.ts";
import { DesktopRecoveryState } from "../recovery-state.ts";
import { ProfileConsolidation, type ProfileConsolidationDeps } from "./profile-consolidation.ts";

let userDataDir: string;
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), "merge-"));
});
afterEach(() => rmSync(userDataDir, { recursive: true }));

test.each([
  ["a new profile refuses what an older one without a key has refused", null, null, ["network_reporting"]],
  ["a key brings its own refusals along", "{}", null, undefined],
  ["a profile in use keeps its own choice", null, "", undefined],
])("%s", async (_, credential, config, refusals) => {
  const profiles = new DesktopProfiles({ userDataDir });
  const older = recoveryProfilePaths(userDataDir, "11111111-2222-4333-8444-555555555555");
  for (const home of [older.home, profiles.home]) mkdirSync(home, { recursive: true });
  writeFileSync(join(older.home, "config.toml"), "[privacy]\ndisable_network_observability = true\n");
  if (credential !== null) writeFileSync(join(dirname(older.home), "desktop-credential.json"), credential);
  if (config !== null) writeFileSync(profiles.configPath, config);
  const unansweredSetup = new UnansweredSetupFile(profiles);
  const pauseForMaintenance = () => ({ wait: async () => {}, resume: () => {} });
  let atMerge: unknown;
  const deps = {
    log: () => {},
    clock: new FakeClock(),
    writers: new DesktopWriterAdmission(),
    gateway: { pause: () => ({ [Symbol.dispose]: () => {} }) },
    accounts: { pauseForMaintenance },
    telemetry: { pauseForMaintenance },
    stages: { observe: () => {} },
    profiles,
    state: new DesktopRecoveryState(() => {}),
    unansweredSetup,
    recoverVerifiedOrphanGatewayBeforeSpawn: async () => {},
    engine: {
      run: async () => {
        atMerge = (await unansweredSetup.read())?.refusals;
        throw new Error("The application ends here.");
      },
    },
  };
  await new ProfileConsolidation(deps as unknown as ProfileConsolidationDeps).consolidateBeforeStartup();
  expect(atMerge).toEqual(refusals);
  // The merge was put off, and with it whatever the key would have brought.
  const later = config === null ? ["network_reporting"] : undefined;
  expect((await unansweredSetup.read())?.refusals).toEqual(later);
});
