import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { Signal } from "../../app/core/signal.ts";
import type { Bounds } from "../../app/platform/events.ts";
import type { Connection, Session } from "./protocol.ts";

const MANIFEST = {
  manifest_version: 3,
  name: "Pellowmarsh",
  version: "1",
  permissions: ["debugger", "system.display", "tabs"],
  background: { service_worker: "worker.js" },
};

/**
 * What extensions may do and the DevTools protocol cannot: open a window that has no bars and stands in its place from
 * the start, zoom as the user does, and tell of the displays. So the host brings a small one, and loads it at its first
 * use. A company can forbid all extensions; then each of these fails.
 */
export class HostExtension {
  /** The user has turned to another window; tells the id of its page. A page itself hears nothing while it is blocked. */
  readonly turnedTo = new Signal<string>();
  readonly #folder: string;
  readonly #connection: Promise<Connection>;
  #worker: Promise<Session> | null = null;

  constructor(folder: string, connection: Promise<Connection>) {
    this.#folder = folder;
    this.#connection = connection;
  }

  /** Answers the id of the window's page. */
  openWindow(bounds: Bounds): Promise<string> {
    const { x, y, width, height } = bounds;
    return this.#run(`
      const open = (place) =>
        chrome.windows.create({ type: "popup", url: "about:blank", width: ${width}, height: ${height}, ...place });
      // The browser refuses a place that is mostly off the screen.
      const { tabs } = await open({ left: ${x}, top: ${y} }).catch(() => open({}));
      return (await chrome.debugger.getTargets()).find(({ tabId }) => tabId === tabs[0].id).id;
    `);
  }

  async zoom(pageId: string, factor: number): Promise<void> {
    await this.#run(`
      const { tabId } = (await chrome.debugger.getTargets()).find(({ id }) => id === "${pageId}");
      await chrome.tabs.setZoomSettings(tabId, { scope: "per-tab" });
      await chrome.tabs.setZoom(tabId, ${factor});
    `);
  }

  /** What each display leaves to windows, the main one first. */
  workAreas(): Promise<readonly Bounds[]> {
    return this.#run(`
      const displays = await chrome.system.display.getInfo();
      displays.sort((one, other) => other.isPrimary - one.isPrimary);
      return displays.map(({ workArea: { left, top, width, height } }) => ({ x: left, y: top, width, height }));
    `);
  }

  async #run<T>(body: string): Promise<T> {
    const worker = await this.#ready();
    const { result, exceptionDetails } = await worker.send("Runtime.evaluate", {
      expression: `(async () => {${body}})()`,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as T;
  }

  async #ready(): Promise<Session> {
    this.#worker ??= this.#load();
    const worker = await this.#worker;
    // The browser may have ended it, and can start it again.
    if (worker.isClosed) this.#worker = this.#load();
    return this.#worker;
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
      const session = worker && (await attach(browser, worker.targetId));
      if (session) {
        await this.#watchFocus(session);
        return session;
      }
      await wait(5);
    }
    throw new Error("The browser did not start the host's extension.");
  }

  async #watchFocus(worker: Session): Promise<void> {
    worker.on("Runtime.bindingCalled", ({ payload }) => this.turnedTo.raise(payload));
    await Promise.all([
      worker.send("Runtime.enable"),
      worker.send("Runtime.addBinding", { name: "hostTurnedTo" }),
      worker.send("Runtime.evaluate", {
        expression: `chrome.windows.onFocusChanged.addListener(async (windowId) => {
          const [tab] = await chrome.tabs.query({ windowId, active: true });
          const page = tab && (await chrome.debugger.getTargets()).find(({ tabId }) => tabId === tab.id);
          if (page) hostTurnedTo(page.id);
        })`,
      }),
    ]);
  }
}

/** Null for a worker that is not ready yet, or is left from the browser's last run and about to go. */
async function attach(browser: Session, targetId: string): Promise<Session | null> {
  try {
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    const session = browser.other(sessionId);
    const { result } = await session.send("Runtime.evaluate", {
      expression: "Boolean(globalThis.chrome?.windows)",
    });
    if (result.value) return session;
    browser.command("Target.detachFromTarget", { sessionId });
  } catch {
    // It has gone meanwhile.
  }
  return null;
}
