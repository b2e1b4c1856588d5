import { EventEmitter } from "node:events";
import type { BrowserWindow } from "electron";
import { afterEach, expect, test, vi } from "vitest";
import type { ElectronPage } from "./page.ts";
import { ElectronWindow } from "./windows.ts";

vi.mock("electron", () => ({}));
afterEach(() => vi.unstubAllGlobals());

test.each([
  ["hides once it has come out of full screen", false, ["leave", "hide"]],
  ["stays when somebody wants it again meanwhile", true, ["leave", "show"]],
])("on macOS a window that fills the screen %s", (_, isWantedAgain, expected) => {
  vi.stubGlobal("process", Object.create(process, { platform: { value: "darwin" } }));
  const asked: string[] = [];
  const native = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isVisible: () => true,
    isFullScreen: () => true,
    setFullScreen: () => asked.push("leave"),
    show: () => asked.push("show"),
    hide: () => asked.push("hide"),
  });
  const window = new ElectronWindow(native as unknown as BrowserWindow, {} as ElectronPage);
  window.hide();
  expect([window.isVisible, asked]).toEqual([false, ["leave"]]);
  if (isWantedAgain) window.show();
  native.emit("leave-full-screen");
  expect(asked).toEqual(expected);
});
