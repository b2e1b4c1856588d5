import { EventEmitter } from "node:events";
import type { BrowserWindow } from "electron";
import { afterEach, expect, test, vi } from "vitest";
import type { ElectronPage } from "./page.ts";
import type { ElectronView } from "./views.ts";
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

test("a view that had the keyboard gets it back when the user returns from another program", () => {
  vi.stubGlobal("process", Object.create(process, { platform: { value: "linux" } }));
  const native = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    contentView: { addChildView: () => {} },
  });
  const own = {} as ElectronPage;
  const window = new ElectronWindow(native as unknown as BrowserWindow, own);
  const focus = vi.fn();
  const page = { focus, owner: null } as unknown as ElectronPage;
  window.addView({ page, isDestroyed: false, isVisible: true } as ElectronView);
  const leaveAndReturn = () => {
    native.emit("blur");
    // This is what the engine does by itself.
    window.tookKeyboard(own);
    native.emit("focus");
  };
  window.tookKeyboard(page);
  leaveAndReturn();
  expect(focus).toHaveBeenCalledTimes(1);
  leaveAndReturn();
  expect(focus).toHaveBeenCalledTimes(1);
});
