import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { Signal } from "../../app/core/signal.ts";
import type { Bounds } from "../../app/platform/events.ts";
import { type Connection, type Session, SessionClosed } from "./protocol.ts";

const MANIFEST = {
  manifest_version: 3,
  name: "Pellowmarsh",
  version: "1",
  permissions: ["debugger", "system.display", "tabs"],
  background: { service_worker: "worker.js" },
  // Each storage gets a worker of its own, which alone commands the pages there.
  incognito: "split",
};

/**
 * What extensions may do and the DevTools protocol cannot: open a window that has no bars and stands in its place from
 * the start, zoom as the user does, mute a page, and tell of the displays. So the host brings a small one, and loads it at its first
 * use. A company can forbid all extensions; then each of these fails.
 */
export class HostExtension {
  /** The user has turned to another window; tells the id of its page. A page itself hears nothing while it is blocked. */
  readonly turnedTo = new Signal<string>();
  readonly #folder: string;
  readonly #connection: Promise<Connection>;
  #id: Promise<string> | null = null;
  readonly #workers = new Map<string | null, Promise<Session>>();

  constructor(folder: string, connection: Promise<Connection>) {
    this.#folder = folder;
    this.#connection = connection;
  }

  /** Answers the id of the window's page. Without a context it has the browser's own storage. */
  async openWindow(bounds: Bounds, browserContextId?: string): Promise<string> {
    const { x, y, width, height } = bounds;
    const { browser } = await this.#connection;
    // A storage has a worker only while it has a page. A hidden one is enough.
    const first =
      browserContextId !== undefined &&
      (await browser.send("Target.createTarget", { url: "about:blank", browserContextId, hidden: true }));
    const script = `
      const open = (place) =>
        chrome.windows.create({ type: "popup", url: "about:blank", width: ${width}, height: ${height}, ...place });
      // The browser refuses a place that is mostly off the screen.
      const { tabs } = await open({ left: ${x}, top: ${y} }).catch(() => open({}));
      return (await chrome.debugger.getTargets()).find(({ tabId }) => tabId === tabs[0].id).id;
    `;
    try {
      return await this.#run<string>(script, browserContextId);
    } finally {
      // The browser would crash if the storage ended while it still has this page.
      if (first) await browser.send("Target.closeTarget", first).catch(() => {});
    }
  }

  async zoom(pageId: string, factor: number): Promise<void> {
    await this.#runFor(
      pageId,
      `await chrome.tabs.setZoomSettings(tabId, { scope: "per-tab" });
      await chrome.tabs.setZoom(tabId, ${factor});`,
    );
  }

  /** Holds wherever the page goes. */
  async mute(pageId: string, muted: boolean): Promise<void> {
    await this.#runFor(pageId, `await chrome.tabs.update(tabId, { muted: ${muted} });`);
  }

  /** What each display leaves to windows, the main one first. */
  workAreas(): Promise<readonly Bounds[]> {
    return this.#run(`
      const displays = await chrome.system.display.getInfo();
      displays.sort((one, other) => other.isPrimary - one.isPrimary);
      return displays.map(({ workArea: { left, top, width, height } }) => ({ x: left, y: top, width, height }));
    `);
  }

  /** The storage has gone, and its worker with it. */
  forget(browserContextId: string): void {
    this.#workers.delete(browserContextId);
  }

  async #runFor(pageId: string, body: string): Promise<void> {
    const { browser } = await this.#connection;
    const { targetInfo } = await browser.send("Target.getTargetInfo", { targetId: pageId });
    const find = `const { tabId } = (await chrome.debugger.getTargets()).find(({ id }) => id === "${pageId}");`;
    await this.#run(`${find}\n${body}`, targetInfo.browserContextId);
  }

  /** In the browser's own storage when none is named. */
  async #run<T>(body: string, context: string | null = null): Promise<T> {
    const worker = await this.#ready(context);
    const { result, exceptionDetails } = await worker.send("Runtime.evaluate", {
      expression: `(async () => {${body}})()`,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as T;
  }

  async #ready(context: string | null): Promise<Session> {
    const worker = this.#workers.get(context) ?? this.#start(context);
    this.#workers.set(context, worker);
    if (!(await worker).isClosed) return worker;
    // The browser has ended the worker, and can start it again.
    if (this.#workers.get(context) === worker) this.#workers.delete(context);
    return this.#ready(context);
  }

  async #start(context: string | null): Promise<Session> {
    const { browser } = await this.#connection;
    this.#id ??= this.#load(browser);
    const id = await this.#id;
    for (let tries = 0; tries < 2000; tries++) {
      if (!this.#workers.has(context)) throw new SessionClosed();
      const { targetInfos } = await browser.send("Target.getTargets", { filter: [{}] });
      for (const { url, targetId, browserContextId } of targetInfos) {
        if (!url.startsWith(`chrome-extension://${id}/`)) continue;
        if (context !== null && browserContextId !== context) continue;
        const session = await attach(browser, targetId, context === null);
        if (!session) continue;
        if (context === null) await this.#watchFocus(session);
        return session;
      }
      await wait(5);
    }
    throw new Error("The browser did not start the host's extension.");
  }

  async #load(browser: Session): Promise<string> {
    mkdirSync(this.#folder, { recursive: true });
    writeFileSync(join(this.#folder, "manifest.json"), JSON.stringify(MANIFEST));
    writeFileSync(join(this.#folder, "worker.js"), "");
    const where = { path: this.#folder, enableInIncognito: true };
    return (await browser.send("Extensions.loadUnpacked", where)).id;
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
async function attach(browser: Session, targetId: string, isOwnStorage: boolean): Promise<Session | null> {
  try {
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    const session = browser.other(sessionId);
    const { result } = await session.send("Runtime.evaluate", {
      expression: `Boolean(globalThis.chrome?.windows) && !(${isOwnStorage} && chrome.extension.inIncognitoContext)`,
    });
    if (result.value) return session;
    browser.command("Target.detachFromTarget", { sessionId });
  } catch {
    // The worker has gone meanwhile.
  }
  return null;
}
