import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { KeptRefusals } from "../../profile/settings/kept-refusals.ts";
import type { UnansweredSetup } from "../../profile/settings/unanswered-setup.ts";
import { UnansweredSetupFile } from "../../profile/settings/unanswered-setup.ts";
import type { DesktopCleanupReport } from "./cleanup-pages.ts";
import { SettingsReset } from "./settings-reset.ts";

const CONFIG = `workspace_dir = "~/my agent"
[privacy]
disable_network_observability = true
product_analytics_enabled = false
reliability_diagnostics_enabled = true
[x]
state_dir = "no"
`;
const refusals = ["network_reporting", "growth"];

test.each([
  ["reset-current-settings", "complete", CONFIG],
  ["reset-current-settings", "partial", `${CONFIG}damaged = `],
  ["reset-current-settings", "blocked", CONFIG],
  // The agent's folder goes with the profile.
  ["delete-current-profile", "complete", CONFIG],
] as const)("after a %s that ends %s, the next start asks again", async (mode, outcome, config) => {
  const userDataDir = mkdtempSync(join(tmpdir(), "reset-"));
  const profiles = { userDataDir, configPath: join(userDataDir, "config.toml") };
  writeFileSync(profiles.configPath, config);
  const unansweredSetup = new UnansweredSetupFile(profiles);
  const credentials = {
    loadDesktopCredential: async () => {
      throw new Error("damaged");
    },
  };
  let before: UnansweredSetup | null = null;
  const reset = new SettingsReset({
    profiles,
    refusals: new KeptRefusals({ profiles, credentials, unansweredSetup } as never),
    unansweredSetup,
    pendingSetups: { forget: () => {} },
    commands: {
      delete: async (report: DesktopCleanupReport) => {
        // The note is there before anything is deleted, in case the process is killed here.
        before = await unansweredSetup.read();
        return { ...report, outcome };
      },
    },
  } as never);
  await reset.apply({ mode, outcome: "ready" } as DesktopCleanupReport);
  const folders = mode === "reset-current-settings" ? { workspace_dir: "~/my agent" } : {};
  expect(before).toEqual({ refusals, ...folders });
  expect(await unansweredSetup.read()).toEqual(outcome === "blocked" ? null : before);
  rmSync(userDataDir, { recursive: true });
});
