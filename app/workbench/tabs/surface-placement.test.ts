import { beforeEach, expect, it, test } from "vitest";
import { SITE, settle, TestWorkbench } from "../testing.ts";

let bench: TestWorkbench;
beforeEach(() => {
  bench = new TestWorkbench();
});

/** The surfaces that are seen, and heard. */
const shown = () =>
  [...bench.manager.surfaces.keys()].filter((id) => {
    expect(bench.page(id).isMuted).toBe(!bench.view(id).isVisible);
    return bench.view(id).isVisible;
  });

it("shows the surface that was placed last, and none that was never placed", async () => {
  await bench.createTab("hidden");
  await bench.openTab("first");
  await bench.openTab("second");
  expect(shown()).toEqual(["second"]);
  expect(bench.manager.activateSurface("first")).toEqual({ ok: true });
  expect(bench.manager.activateSurface("hidden")).toEqual({ ok: true });
  expect(shown()).toEqual(["first"]);
  const outside = { surfaceId: "first", x: 5000, y: 0, width: 10, height: 10, visible: true };
  expect(bench.manager.setSurfaceRect(outside)).toEqual({ ok: true });
  expect(shown()).toEqual([]);
  expect(bench.place("gone")).toMatchObject({ ok: false, code: "TARGET_NOT_FOUND" });
});

it("passes the keyboard on to the surface that takes the place of another, and takes it from nobody else", async () => {
  await bench.openTab("first");
  bench.page("first").focus();
  await bench.openTab("second");
  expect(bench.page("second").isFocused).toBe(true);
  bench.window.page.focus();
  bench.place("first");
  expect(bench.window.page.isFocused).toBe(true);
});

it("follows the Control UI's zoom and the window's size", async () => {
  await bench.openTab("tab");
  bench.window.page.zoom = 1.5;
  bench.manager.refreshBounds(bench.window);
  expect(bench.view("tab").bounds).toEqual({ x: 15, y: 30, width: 450, height: 300 });
  bench.window.contentSize = { width: 100, height: 800 };
  expect(bench.view("tab").bounds).toEqual({ x: 15, y: 30, width: 85, height: 300 });
});

it("is hidden with its window, and comes back with it", async () => {
  await bench.openTab("first");
  await bench.openTab("second");
  bench.window.userMinimizes();
  expect(shown()).toEqual([]);
  bench.window.restore();
  expect(shown()).toEqual(["second"]);
  const { page } = bench.window;
  page.fullScreenChanged.raise({ entered: true });
  bench.window.contentSize = { width: 200, height: 200 };
  expect([shown(), bench.view("second").bounds.width]).toEqual([[], 300]);
  page.fullScreenChanged.raise({ entered: false });
  expect([shown(), bench.view("second").bounds.width]).toEqual([["second"], 190]);
});

it.each<[string, () => unknown]>([
  ["the tab is hidden", () => bench.place("tab", false)],
  ["the window has left it", () => bench.window.setFullScreen(false)],
  [
    "the page asks the user something",
    () => {
      const question = { permission: "geolocation", origin: SITE, grantPermissions: ["geolocation"] };
      bench.onEvent = ({ type }) => {
        if (type === "permission-request") expect(bench.manager.htmlFullscreen).toBe(null);
      };
      bench.record("tab").permissions.request(question);
    },
  ],
])("gives a tab's page the whole screen, and takes it back when %s", async (_, happens) => {
  await bench.openTab("tab");
  bench.page("tab").fullScreenChanged.raise({ entered: true });
  const content = { x: 0, y: 0, width: 1000, height: 800 };
  expect([bench.window.isFullScreen, bench.view("tab").bounds]).toEqual([true, content]);
  happens();
  expect([bench.window.isFullScreen, bench.manager.htmlFullscreen]).toEqual([false, null]);
  expect(bench.host.asked("page.runScript")).toMatchObject([{ code: "document.exitFullscreen()" }]);
  bench.window.setFullScreen(true);
  bench.place("tab");
  bench.page("tab").fullScreenChanged.raise({ entered: true });
  bench.page("tab").fullScreenChanged.raise({ entered: false });
  expect([bench.window.isFullScreen, bench.view("tab").bounds.width]).toEqual([true, 300]);
});

test("when the Control UI hangs, tabs that can say so stay, and are seen again when it recovers", async () => {
  await bench.openTab("old", SITE, 3);
  await bench.openTab("tab");
  const { page } = bench.window;
  page.unresponsive.raise();
  expect(bench.told("old").at(-1)).toBe("crashed");
  expect(bench.state("tab")).toMatchObject({ pageState: "unresponsive" });
  // Whatever happens to the window meanwhile hides the tab.
  bench.window.changed.raise("restored");
  expect(shown()).toEqual([]);
  page.responsive.raise();
  expect([shown(), bench.state("tab")]).toEqual([["tab"], expect.objectContaining({ pageState: "ready" })]);
});

test("no surface outlives its window", async () => {
  await bench.openTab("tab");
  const page = bench.page("tab");
  bench.window.destroy();
  await settle();
  expect([page.isDestroyed, bench.manager.hasBrowserTabs]).toEqual([true, false]);
  expect(await bench.createTab("late")).toEqual({
    ok: false,
    message: "The Pellowmarsh window is unavailable.",
  });
});
