import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { app, dialog } from "electron";
import { createElectronPlatform } from "../electron/host.ts";
import type { HostUnderTest } from "./deeds.ts";
import { electronScenarios } from "./electron-scenarios.ts";
import { prepare, type Scenario } from "./kit.ts";
import { scriptDeeds } from "./script-deeds.ts";

/** How long a scenario may take. `until` gives up sooner, and can say what it has waited for. */
const SCENARIO_MS = 25_000;

/** Plays the scenarios inside the engine's main process, and writes two lines for each: its name, then how it failed. */
async function play(): Promise<void> {
  const platform = createElectronPlatform({
    pageScriptsDir: fileURLToPath(new URL(".", import.meta.url)),
  });
  let decision = "stay";
  // There is no user to press the buttons.
  dialog.showMessageBoxSync = (...asked: unknown[]) => {
    const [{ buttons = [] }] = asked.slice(-1) as [Electron.MessageBoxSyncOptions];
    return buttons.findIndex((button) => button.toLowerCase() === decision);
  };
  const decide = (answer: string) => {
    decision = answer;
  };
  const host: HostUnderTest = { platform, deeds: { ...scriptDeeds, decide }, end: async () => {} };
  await prepare(host, process.env.CONTRACT_USER_DATA ?? "");
  for (const scenario of electronScenarios) {
    const { name } = scenario;
    process.stdout.write(`${JSON.stringify({ name })}\n`);
    const failure = await Promise.race([failureOf(scenario, host), tooLong()]);
    process.stdout.write(`${JSON.stringify({ name, failure })}\n`);
  }
}

function failureOf({ run }: Scenario, host: HostUnderTest): Promise<string | null> {
  return run(host).then(
    () => null,
    (error: unknown) => (error instanceof Error ? (error.stack ?? error.message) : String(error)),
  );
}

/** Ends the wait for a scenario that hangs, so that the others are still heard. */
async function tooLong(): Promise<string> {
  await wait(SCENARIO_MS);
  return `It hung for ${SCENARIO_MS / 1000} seconds.`;
}

play().catch((error: unknown) => {
  process.stderr.write(`${String(error)}\n`);
  app.exit(1);
});
