import { fileURLToPath } from "node:url";
import { app, dialog } from "electron";
import { createElectronPlatform } from "../electron/host.ts";
import type { HostUnderTest } from "./deeds.ts";
import { electronScenarios } from "./electron-scenarios.ts";
import { prepare } from "./kit.ts";
import { scriptDeeds } from "./script-deeds.ts";

/** Plays the scenarios inside the engine's main process, and writes two lines for each: its name, then how it failed. */
async function play(): Promise<void> {
  const platform = createElectronPlatform({
    pageScriptsDir: fileURLToPath(new URL(".", import.meta.url)),
  });
  let decision = "stay";
  // Nobody is there to press its buttons.
  dialog.showMessageBoxSync = (...asked: unknown[]) => {
    const [{ buttons = [] }] = asked.slice(-1) as [Electron.MessageBoxSyncOptions];
    return buttons.findIndex((button) => button.toLowerCase() === decision);
  };
  const decide = (answer: string) => {
    decision = answer;
  };
  const host: HostUnderTest = { platform, deeds: { ...scriptDeeds, decide }, end: async () => {} };
  await prepare(host, process.env.CONTRACT_USER_DATA ?? "");
  for (const { name, run } of electronScenarios) {
    process.stdout.write(`${JSON.stringify({ name })}\n`);
    const failure = await run(host).then(
      () => null,
      (error: unknown) => (error instanceof Error ? (error.stack ?? error.message) : String(error)),
    );
    process.stdout.write(`${JSON.stringify({ name, failure })}\n`);
  }
}

play().catch((error: unknown) => {
  process.stderr.write(`${String(error)}\n`);
  app.exit(1);
});
