import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { Browser } from "./browser.ts";

it("hands over a page that has gone before anybody took it, as one that has ended", async () => {
  const profileDir = await mkdtemp(join(tmpdir(), "pellowmarsh-browser-"));
  const browser = new Browser({
    profileDir,
    flags: async () => ["--headless", "--no-startup-window"],
    log: () => {},
    ended: () => {},
    prepare: async () => {},
  });
  try {
    const { browser: session } = await browser.connection;
    const gone = new Promise<void>((resolve) => session.on("Target.targetDestroyed", () => resolve()));
    const { targetId } = await session.send("Target.createTarget", { url: "about:blank", newWindow: true });
    await session.send("Target.closeTarget", { targetId });
    await gone;
    const page = await browser.take(targetId);
    await expect(page.session.send("Page.enable")).rejects.toThrow("The browser's page is gone.");
  } finally {
    await browser.close();
    await rm(profileDir, { recursive: true, force: true, maxRetries: 5 });
  }
});
