import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { UnansweredSetup } from "../../profile/settings/unanswered-setup.ts";
import { UnansweredSetupFile } from "../../profile/settings/unanswered-setup.ts";
import type { DesktopCleanupReport } from "./cleanup-pages.ts";
import { SettingsReset } from "./settings-reset.ts";

const CONFIG =
  "[privacy]\ndisable_network_observability = true\nproduct_analytics_enabled = false\nreliability_diagnostics_enabled = true\n";

test.each([
  ["complete", { refusals: ["network_reporting", "growth"] }],
  ["partial", { refusals: ["network_reporting", "growth"] }],
  ["blocked", null],
] as const)("a %s reset leaves %j to be answered", async (outcome, left) => {
  const userDataDir = mkdtempSync(join(tmpdir(), "reset-"));
  const configPath = join(userDataDir, "config.toml");
  writeFileSync(configPath, CONFIG);
  const unansweredSetup = new UnansweredSetupFile({ userDataDir });
  let before: UnansweredSetup | null = null;
  const reset = new SettingsReset({
    profiles: { configPath },
    credentials: {
      loadDesktopCredential: async () => {
        throw new Error("damaged");
      },
    },
    unansweredSetup,
    pendingSetups: { forget: () => {} },
    inspection: {
      delete: async (report: DesktopCleanupReport) => {
        // It stands there before anything goes, in case nobody comes back from here.
        before = await unansweredSetup.read();
        return { ...report, outcome };
      },
    },
  } as never);
  await reset.apply({ outcome: "ready" } as DesktopCleanupReport);
  expect(before).toEqual({ refusals: ["network_reporting", "growth"] });
  expect(await unansweredSetup.read()).toEqual(left);
  rmSync(userDataDir, { recursive: true });
});
