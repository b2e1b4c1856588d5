import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { describeHost } from "../contract/describe-host.ts";
import { scriptDeeds } from "../contract/script-deeds.ts";
import { bundlePageScripts } from "./bundle-page-scripts.ts";
import { createChromiumPlatform } from "./host.ts";

describeHost("chromium", async () => {
  const pageScriptsDir = await mkdtemp(join(tmpdir(), "pellowmarsh-page-"));
  await bundlePageScripts(
    pageScriptsDir,
    fileURLToPath(new URL("../contract/page/chromium.ts", import.meta.url)),
  );
  const host = createChromiumPlatform({ headless: true, pageScriptsDir, exit: () => {}, log: console.error });
  let decision = "Stay";
  const answer = () => {
    const asked = host.desk.waiting.find(({ buttons }) => buttons.some(({ label }) => label === decision));
    asked?.press(decision);
  };
  // The answer must not come before the question's caller goes on.
  host.desk.changed.listen(() => setImmediate(answer));
  return {
    platform: host.platform,
    deeds: {
      ...scriptDeeds,
      decide(answer) {
        decision = answer === "leave" ? "Leave" : "Stay";
      },
    },
    async end() {
      await host.close();
      await rm(pageScriptsDir, { recursive: true });
    },
  };
});
