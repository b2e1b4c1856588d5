import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Connection, Session } from "./protocol.ts";

const MANIFEST = {
  manifest_version: 3,
  name: "Pellowmarsh zoom",
  version: "1",
  permissions: ["debugger", "tabs"],
  background: { service_worker: "worker.js" },
};

/**
 * The browser's true zoom. The DevTools protocol cannot set it, extensions can: so the host brings a small one, and
 * loads it when a page is zoomed for the first time.
 */
export class BrowserZoom {
  readonly #folder: string;
  readonly #connection: Promise<Connection>;
  #worker: Promise<Session> | null = null;

  constructor(folder: string, connection: Promise<Connection>) {
    this.#folder = folder;
    this.#connection = connection;
  }

  async set(targetId: string, factor: number): Promise<void> {
    this.#worker ??= this.#load();
    const worker = await this.#worker;
    const { exceptionDetails } = await worker.send("Runtime.evaluate", {
      awaitPromise: true,
      expression: `(async () => {
        const { tabId } = (await chrome.debugger.getTargets()).find(({ id }) => id === "${targetId}");
        await chrome.tabs.setZoomSettings(tabId, { scope: "per-tab" });
        await chrome.tabs.setZoom(tabId, ${factor});
      })()`,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  async #load(): Promise<Session> {
    mkdirSync(this.#folder, { recursive: true });
    writeFileSync(join(this.#folder, "manifest.json"), JSON.stringify(MANIFEST));
    writeFileSync(join(this.#folder, "worker.js"), "");
    const { browser } = await this.#connection;
    const { id } = await browser.send("Extensions.loadUnpacked", { path: this.#folder });
    for (let tries = 0; tries < 2000; tries++) {
      const { targetInfos } = await browser.send("Target.getTargets", { filter: [{}] });
      const worker = targetInfos.find(({ url }) => url.startsWith(`chrome-extension://${id}/`));
      if (worker) {
        const { targetId } = worker;
        const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
        const session = browser.other(sessionId);
        // It can be found before its script runs, and then knows no extension functions yet.
        const look = () => session.send("Runtime.evaluate", { expression: "typeof chrome" });
        while ((await look()).result.value !== "object") await wait(5);
        return session;
      }
      await wait(5);
    }
    throw new Error("The browser did not start the extension.");
  }
}
