/*
 * Compares loading a small loopback page in a plain view with opening it through the surface
 * manager. Each round does the view first and the tab second, in the same window, and prints the
 * two times with a space between, which bench/main.ts splits into columns. The tab is destroyed
 * before the next round, so tabs do not pile up while the rounds go on.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { createBrowserCompanions } from "../app/browser/browser-companions.ts";
import { systemClock } from "../app/core/clock.ts";
import { NativeWorkbenchSurfaceManager } from "../app/workbench/native-workbench-surface.ts";
import { createChromiumPlatform } from "../hosts/chromium/host.ts";

/**
 * The same page in a view with nothing around it and in a browser tab, by turns: a busy machine slows both down alike. Prints
 * how long each took, in pairs.
 */
const [, , userDataDir, rounds] = process.argv;
const site = createServer((_, response) =>
  response.setHeader("content-type", "text/html").end("<!doctype html><title>A page</title><p>Hello"),
);
await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;

const { platform } = createChromiumPlatform({ userDataDir, headless: true });
platform.instance.requestInstanceLock();
await platform.application.whenReady();
const page = { devTools: false, dialogs: "on", spellCheck: true } as const;
const window = platform.windows.createWindow({ size: { width: 1360, height: 900 }, page });
await window.page.load("data:text/html;charset=utf-8,<title>bench</title>");
/**
 * The manager gets the least it needs here: no gateway address, a window that is always there, and
 * events that go nowhere.
 */
const surfaces = new NativeWorkbenchSurfaceManager({
  clock: systemClock,
  platform,
  forceArtifactPreviewsOffline: false,
  getPrivilegedGatewayUrl: () => null,
  browser: createBrowserCompanions(systemClock),
  isLeaving: () => false,
  getWindow: () => window,
  emit: () => {},
});

async function openView(name: string): Promise<void> {
  // Each call names its own storage, such as "view 3" in round 3, so the rounds do not share one.
  const view = platform.views.createView({ ...page, storage: platform.storages.openStorage(name) });
  window.addView(view);
  await view.page.load(url);
  view.page.close({ askPage: false });
}

async function openTab(surfaceId: string): Promise<void> {
  const payload = { url, scopeId: "bench" };
  const { ok, message } = await surfaces.createSurface({
    version: 4,
    surfaceId,
    kind: "url-preview",
    payload,
  });
  // A refusal comes back as a result and not as an exception. Without this line a refused tab
  // would count as a very fast one.
  if (!ok) throw new Error(message);
}

async function timed(work: Promise<void>): Promise<number> {
  const startedAt = performance.now();
  await work;
  return performance.now() - startedAt;
}

// The first of all views starts the browser that they live in.
await openView("first");
for (let round = 0; round < Number(rounds); round++) {
  const bare = await timed(openView(`view ${round}`));
  const tab = await timed(openTab(`tab-${round}`));
  await surfaces.destroySurface(`tab-${round}`, true);
  console.log(bare, tab);
}
platform.application.exitNow(0);
