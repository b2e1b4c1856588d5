import { createChromiumPlatform } from "../hosts/chromium/host.ts";

/** A window with an empty page and nothing else: what any start on this host costs. Prints how long it took. */
const [, , userDataDir] = process.argv;
const { platform } = createChromiumPlatform({ userDataDir, headless: true });
platform.instance.requestInstanceLock();
await platform.application.whenReady();
const window = platform.windows.createWindow({
  size: { width: 1360, height: 900 },
  page: { devTools: true, dialogs: "on", spellCheck: true },
});
const painted = new Promise<void>((resolve) => window.readyToShow.listen(() => resolve()));
await window.page.load("data:text/html;charset=utf-8,<title>bare</title>");
await painted;
console.log(Math.round(Date.now() - performance.timeOrigin));
platform.application.exitNow(0);
