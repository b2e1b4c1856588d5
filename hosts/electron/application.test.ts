import type { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { ElectronApplication } from "./application.ts";
import { electronDialogs } from "./desktop.ts";
import type { Pages } from "./pages.ts";

const engine = vi.hoisted(() => ({ app: {} as EventEmitter, boxes: [] as string[], becomeReady: () => {} }));
vi.mock("electron", async () => {
  const { EventEmitter } = await import("node:events");
  const ready = new Promise<void>((resolve) => {
    engine.becomeReady = resolve;
  });
  const answers = { getVersion: () => "1.2.3", getAppPath: () => "", getPath: () => "", setPath: () => {} };
  const app = Object.assign(new EventEmitter(), { ...answers, isReady: () => false, whenReady: () => ready });
  engine.app = app;
  return { app, dialog: { showErrorBox: (title: string) => engine.boxes.push(title) } };
});

test("the application hears of its end once, also when the user's session breaks off", () => {
  const application = new ElectronApplication({} as Pages, {});
  let ends = 0;
  application.willQuit.listen(() => ends++);
  engine.app.emit("quit");
  engine.app.emit("will-quit");
  expect(ends).toBe(1);
});

test("on Linux an error box waits until there are windows", async () => {
  vi.stubGlobal("process", Object.create(process, { platform: { value: "linux" } }));
  const closed = electronDialogs.showErrorBox("Early", "");
  expect(engine.boxes).toEqual([]);
  engine.becomeReady();
  await closed;
  expect(engine.boxes).toEqual(["Early"]);
  vi.unstubAllGlobals();
});

test("a package takes along what the bundle leaves out, in the versions that are tried here", () => {
  const dependenciesOf = (manifest: string) => JSON.parse(readFileSync(manifest, "utf8")).dependencies;
  const { "electron-updater": updater, "playwright-core": automation } = dependenciesOf("package.json");
  expect(dependenciesOf("app/package.json")).toEqual({
    "electron-updater": updater,
    "playwright-core": automation,
  });
});
