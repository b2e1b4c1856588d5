import { beforeEach, describe, expect, it } from "vitest";
import { createMemoryPlatform, type MemoryHost } from "../../hosts/memory/host.ts";
import type { MemoryWindow } from "../../hosts/memory/windows.ts";
import { SenderChecks } from "./sender-checks.ts";

const CONTROL_UI = "pellowmarsh-app://desktop/chat";
const BOOT_PAGE = "file:///app/resources/boot.html";
const page = { devTools: true, dialogs: "on", spellCheck: true } as const;

let host: MemoryHost;
let main: MemoryWindow;
let onboarding: MemoryWindow | null;
let gateway: { url: string; owned: boolean };
let checks: SenderChecks;

beforeEach(() => {
  host = createMemoryPlatform();
  main = host.windows.createWindow({ size: { width: 1, height: 1 }, page });
  onboarding = null;
  gateway = { url: "http://127.0.0.1:18791", owned: true };
  checks = new SenderChecks({
    platform: "linux",
    bootPagePath: "/app/resources/boot.html",
    gateway,
    currentMainWindow: () => main,
    currentOnboardingWindow: () => onboarding,
  });
});

function at(url: string, window = main) {
  const frame = window.page.topFrame;
  if (frame) frame.url = url;
  return { page: window.page, frame };
}

describe("what the main window's page may do", () => {
  // [address, gateway is our own] → [Control UI, with our own gateway, recovery, any main page]
  it.each([
    [CONTROL_UI, true, [true, true, true, true]],
    [CONTROL_UI, false, [true, false, false, true]],
    ["pellowmarsh-app://desktop/api/x", true, [false, false, false, false]],
    [BOOT_PAGE, true, [false, false, true, true]],
    [`${BOOT_PAGE}?retry#x`, false, [false, false, true, true]],
    ["file:///app/resources/Boot.html", true, [false, false, false, false]],
    ["file:///tmp/boot.html", true, [false, false, false, false]],
    ["http://127.0.0.1:18791/control/chat", true, [true, true, true, true]],
    ["http://127.0.0.1:18791/controls", true, [false, false, false, false]],
    ["http://127.0.0.1:18792/control", true, [false, false, false, false]],
    ["https://example.test/control", true, [false, false, false, false]],
    ["data:text/html,x", true, [false, false, false, false]],
  ])("%s, own gateway: %s", (address, owned, expected) => {
    gateway.owned = owned;
    const sender = at(address);
    expect([
      checks.trustedMainWindowControlIpc(sender),
      checks.trustedControlUiIpc(sender),
      checks.trustedRecoveryIpc(sender),
      checks.trustedMainWindowPageIpc(sender),
    ]).toEqual(expected);
  });
});

it("trusts neither a child frame, another window, a page without a gateway address nor a window that is gone", () => {
  at(CONTROL_UI);
  const child = main.page.addFrame(CONTROL_UI);
  expect(checks.trustedMainWindowPageIpc({ page: main.page, frame: child })).toBe(false);
  const other = host.windows.createWindow({ size: { width: 1, height: 1 }, page });
  expect(checks.trustedMainWindowPageIpc(at(CONTROL_UI, other))).toBe(false);
  gateway.url = "";
  expect(checks.trustedMainWindowControlIpc(at("http://127.0.0.1:18791/control"))).toBe(false);
  const sender = at(CONTROL_UI);
  main.destroy();
  expect(checks.trustedMainWindowPageIpc(sender)).toBe(false);
});

it("lets the Control UI reach its open pages while there is no gateway, but not under a foreign one", () => {
  const mayReach = () => checks.isTrusted("openWorkbench", at(CONTROL_UI));
  const states = [mayReach()];
  gateway.owned = false;
  states.push(mayReach());
  gateway.url = "";
  states.push(mayReach(), checks.isTrusted("controlUi", at(CONTROL_UI)));
  expect(states).toEqual([true, false, true, false]);
});

it("knows only the current onboarding window", () => {
  const earlier = host.windows.createWindow({ size: { width: 1, height: 1 }, page });
  onboarding = host.windows.createWindow({ size: { width: 1, height: 1 }, page });
  expect(checks.trustedOnboardingIpc(at("data:text/html;charset=utf-8,x", onboarding))).toBe(true);
  expect(checks.isTrusted("accountPage", at("data:text/html;charset=utf-8,x", onboarding))).toBe(true);
  expect(checks.trustedOnboardingIpc(at("data:text/html;charset=utf-8,x", earlier))).toBe(false);
  expect(checks.trustedOnboardingIpc(at("https://example.test/", onboarding))).toBe(false);
});

it("finds the boot page on Windows in any letter case", () => {
  const windows = new SenderChecks({
    platform: "win32",
    bootPagePath: "C:\\Program Files\\Pellowmarsh\\resources\\boot.html",
    gateway,
    currentMainWindow: () => main,
    currentOnboardingWindow: () => null,
  });
  const sender = at("file:///c:/Program%20Files/Pellowmarsh/Resources/boot.html");
  expect(windows.trustedRecoveryIpc(sender)).toBe(true);
});
