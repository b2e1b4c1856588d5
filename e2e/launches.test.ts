import { readdirSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { connectedUi } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach(() => desk.clear());

/** Launches and what they did to the running application, since the last call. */
function follow() {
  let seen = 0;
  return () => {
    const records = desk.log().slice(seen);
    seen += records.length;
    return records
      .filter(({ event }) => /^(launch_|single_|second_|main_window_activated)/.test(String(event)))
      .map(({ event, hadDeepLink, deepLinkHandoff, focused }) => [
        event,
        hadDeepLink ?? deepLinkHandoff ?? focused,
      ]);
  };
}

async function windowOf(page: DevToolsPage) {
  return (await page.send("Browser.getWindowForTarget")) as {
    readonly windowId: number;
    readonly bounds: { readonly windowState: string };
  };
}

it("is one application, however often it is started", async () => {
  const first = await desk.launch({ words: ["pellowmarsh://open/session/morning"] });
  const page = await connectedUi(first);
  await page.until("document.querySelector('h1').textContent === 'Session morning'");
  await page.run("window.mark = 1");
  const { windowId } = await windowOf(page);
  await page.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } });
  await page.until("document.hidden");

  const news = follow();
  news();
  const second = await desk.launch();
  expect(await second.end()).toBe(0);
  expect(second.output).toBe("Pellowmarsh is already running: its window is in front.\n");
  const handover = news();
  // The running application may be asked more than once until its window is back.
  expect(handover.slice(0, 2)).toEqual([
    ["second_instance", false],
    ["main_window_activated", true],
  ]);
  expect(handover.slice(-2)).toEqual([
    ["single_instance_activation_accepted", undefined],
    ["launch_forwarded_to_existing_instance", false],
  ]);
  expect((await windowOf(page)).bounds.windowState).toBe("normal");
  expect(readdirSync(join(desk.userData, "desktop-activation"))).toEqual([]);

  const third = await desk.launch({ words: ["pellowmarsh://open/session/caf%C3%A9%20abc"] });
  expect(await third.end()).toBe(0);
  expect(third.output).toBe(second.output);
  await page.until("document.querySelector('h1').textContent === 'Session café abc'");
  expect(news()).toEqual(
    expect.arrayContaining([
      ["single_instance_deep_link_forwarded", undefined],
      ["launch_aborted_lock_held", true],
      ["second_instance", true],
      ["main_window_activated", true],
    ]),
  );

  // Nothing began anew: the same page, the same gateway.
  expect(await page.run("window.mark")).toBe(1);
  expect(desk.companions.events().filter(({ event }) => event === "started")).toHaveLength(1);

  page.send("Page.close").catch(() => {});
  expect(await first.end()).toBe(0);
  await eventually("an empty desk", () => desk.processes().length === 0);
});

it("comes back by itself when the user restarts it", async () => {
  const application = await desk.launch();
  const page = await connectedUi(application);
  await page.run("void pellowmarshDesktop.restartApp()");
  expect(await application.end()).toBe(0);
  const shown = () => desk.log().filter(({ event }) => event === "window_ready_to_show");
  await eventually("the next window", () => shown().length === 2);
  const next = await connectedUi(application);
  await next.run("void pellowmarshDesktop.quitApp()");
  await eventually("an empty desk", () => desk.processes().length === 0);

  // A program that has started more beside the application does the restart itself.
  const attended = await desk.launch({ environment: { PELLOWMARSH_START_AGAIN_STATUS: "75" } });
  await (await connectedUi(attended)).run("void pellowmarshDesktop.restartApp()");
  expect(await attended.end()).toBe(75);
  await eventually("an empty desk", () => desk.processes().length === 0);
});

it("starts again while the one before is still leaving", async () => {
  const first = await desk.launch();
  await first.ready();
  desk.companions.setFaults([{ id: "slow", at: "gateway stop", do: "delay", ms: 6_000 }]);
  first.child.kill("SIGTERM");
  await desk.companions.until("fault");
  const second = await desk.launch({ words: ["pellowmarsh://open/session/evening"] });
  expect(await first.end()).toBe(0);
  const page = await connectedUi(second);
  await page.until("document.querySelector('h1').textContent === 'Session evening'");
  expect(await second.end("SIGTERM")).toBe(0);
});
