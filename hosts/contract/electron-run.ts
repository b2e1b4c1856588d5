import { fileURLToPath } from "node:url";
import { app } from "electron";
import { createElectronPlatform } from "../electron/host.ts";
import type { HostUnderTest } from "./deeds.ts";
import { prepare } from "./kit.ts";
import { scenarios } from "./scenarios.ts";
import { scriptDeeds } from "./script-deeds.ts";

/** Plays the scenarios inside the engine's main process, and writes a line for each: its name and how it failed. */
async function play(): Promise<void> {
  const platform = createElectronPlatform({
    pageScriptsDir: fileURLToPath(new URL(".", import.meta.url)),
  });
  const host: HostUnderTest = { platform, deeds: scriptDeeds, end: async () => {} };
  await prepare(host, process.env.CONTRACT_USER_DATA ?? "");
  for (const { name, run } of scenarios) {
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
