import { beforeEach, describe, expect, it } from "vitest";
import { FakeClock, settle } from "../../../hosts/memory/fake-clock.ts";
import { createMemoryPlatform, type MemoryHost } from "../../../hosts/memory/host.ts";
import type { MemoryPage } from "../../../hosts/memory/page.ts";
import type { MemoryWindow } from "../../../hosts/memory/windows.ts";
import { type DesktopExitPhase, ExitState } from "../../core/exit-state.ts";
import { SilentTelemetry } from "../../telemetry/silent-telemetry.ts";
import { DesktopWindows } from "../desktop-windows.ts";
import { MainDocuments } from "../main-documents.ts";
import { WindowsSessionEnd } from "../quit/windows-session-end.ts";
import { MainWindow } from "./main-window.ts";

const CONTROL_UI = "pellowmarsh-app://desktop/chat/new";

let host: MemoryHost;
let clock: FakeClock;
let exit: ExitState;
let log: [string, unknown][];
let tabs: { open: boolean; mayClose: boolean };
let released: number;
let gatewayStops: number;
let main: MainWindow;
let window: MemoryWindow;
let page: MemoryPage;

beforeEach(async () => {
  host = createMemoryPlatform({ platform: "win32" });
  await host.storages.mainStorage.serve("pellowmarsh-app", async () => new Response("ui"));
  clock = new FakeClock();
  exit = new ExitState();
  log = [];
  tabs = { open: false, mayClose: true };
  released = 0;
  gatewayStops = 0;
  const windows = new DesktopWindows({ ...host.platform, onboardingWindow: () => null });
  const telemetry = new SilentTelemetry();
  const shared = {
    clock,
    exit,
    telemetry,
    log: (event: string, detail = {}) => void log.push([event, detail]),
  };
  main = new MainWindow({
    ...shared,
    platform: host,
    windows,
    startupLog: () => {},
    homeDir: "/home/ada",
    appIconPath: "/icon.ico",
    documents: new MainDocuments(windows, "/app/boot.html"),
    mainWindowClose: { handleMainWindowClose: () => {} },
    sessionEnd: new WindowsSessionEnd({
      ...shared,
      quit: () => ({
        setAppExitPhase: (next: DesktopExitPhase) => {
          exit.phase = next;
        },
      }),
      tray: { destroyWindowsTray: () => {} },
      gateway: {
        stop: {
          stopGateway: () => {
            gatewayStops += 1;
          },
        },
      },
    }),
    gateway: { stop: { installGatewayShutdownRequestInterceptor: () => {} } },
    surfaces: {
      get hasBrowserTabs() {
        return tabs.open;
      },
      observeWindow: () => {},
      refreshBounds: () => {},
      reloadFocusedBrowser: () => false,
      destroyAll: async () => {
        released += 1;
      },
    },
    previewLeases: { revokeAll: async () => {} },
    accounts: { observeWindow: () => {}, withdrawOffers: () => {} },
    guardBrowserReload: (action) => {
      if (tabs.mayClose) action();
    },
  });
  await main.createMainWindow();
  await settle();
  window = host.windows.allWindows[0] as MemoryWindow;
  page = window.page;
  log.length = 0;
});

const events = () => log.map(([event]) => event);

it("is made once, and shown when it has something to show", async () => {
  expect(await main.createMainWindow()).toBe(window);
  expect([page.url, window.isVisible, host.windows.allWindows.length]).toEqual([CONTROL_UI, true, 1]);
});

describe("the main window's page", () => {
  it.each([
    ["https://example.test/", ["https://example.test/"]],
    ["HTTP://127.0.0.1:18791/control", ["HTTP://127.0.0.1:18791/control"]],
    ["mailto:ada@example.test", ["mailto:ada@example.test"]],
    ["file:///etc/passwd", []],
    ["data:text/html,x", []],
    ["pellowmarsh-app://desktop/api/system/status", []],
  ])("never goes to %s", (address, opened) => {
    expect(page.navigate(address)).toBe(false);
    page.click();
    expect(page.openWindow(address)).toBeNull();
    expect(host.asked("openLink")).toEqual([...opened, ...opened]);
    expect(page.url).toBe(CONTROL_UI);
  });

  it.each([
    ["https://example.test/next", true],
    ["chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html", true],
    ["pellowmarsh-app://desktop/api/x", false],
    ["search-ms:query=x", false],
    ["file:///etc/passwd", false],
  ])("lets a child frame go to %s: %s", (address, isAllowed) => {
    const frame = page.addFrame("https://example.test/");
    expect(page.navigate(address, { frame })).toBe(isAllowed);
  });

  it("opens one address for each press of the user, soon after it, unless the Control UI itself goes there", async () => {
    const initiator = page.addFrame("https://example.test/");
    const opened = () => host.asked("openLink").length;
    page.openWindow("https://a.test/");
    page.navigate("https://b.test/", { initiator });
    expect(opened()).toBe(0);

    page.press("Enter");
    for (const _ of [1, 2]) page.openWindow("https://a.test/");
    expect(opened()).toBe(1);
    page.click();
    page.navigate("https://b.test/", { initiator });
    expect(opened()).toBe(2);

    page.click();
    await clock.advance(5001);
    page.openWindow("https://a.test/");
    expect(opened()).toBe(2);
    page.navigate("https://sign-in.test/");
    expect(opened()).toBe(3);
  });

  it("comes back when an embedded page has put an empty document in its place", async () => {
    page.navigate("about:blank", { initiator: page.addFrame("https://example.test/") });
    await settle();
    expect(page.url).toBe("about:blank");
    await settle();
    expect(page.url).toBe(CONTROL_UI);
  });

  it("leaves for another of our pages only when no browser tab is lost against the user's will", async () => {
    const other = "pellowmarsh-app://desktop/settings";
    tabs = { open: true, mayClose: false };
    expect(page.navigate(other)).toBe(false);
    await settle();
    expect(page.url).toBe(CONTROL_UI);

    tabs.mayClose = true;
    const before = released;
    page.navigate(other);
    await settle();
    expect([page.url, released]).toEqual([other, before + 1]);
    // The mouse's back button would close later tabs without a question, so it must have nowhere to go.
    expect(page.canGoBack).toBe(false);
    tabs.open = false;
    page.navigate(CONTROL_UI);
    await settle();
    expect([page.url, page.canGoBack]).toEqual([CONTROL_UI, false]);
  });
});

describe("a lost renderer", () => {
  it("is replaced three times a minute, unless one succeeds", async () => {
    host.answers.load = () => new Promise(() => {});
    page.reload = () => new Promise(() => {});
    for (let count = 0; count < 4; count += 1) page.crash();
    expect(events().filter((event) => event !== "renderer_process_gone")).toEqual([
      "renderer_recovery_scheduled",
      "renderer_recovery_scheduled",
      "renderer_recovery_scheduled",
      "renderer_recovery_exhausted",
    ]);
    log.length = 0;
    await clock.advance(60_000);
    page.crash();
    page.loadFinished.raise();
    expect(events()).toEqual([
      "renderer_process_gone",
      "renderer_recovery_scheduled",
      "renderer_recovery_ready",
    ]);
  });

  it("that does not come back counts as failed, and during an exit nobody asks for it", async () => {
    page.reload = () => new Promise(() => {});
    page.crash();
    await clock.advance(30_000);
    expect(log.at(-1)).toEqual(["renderer_recovery_failed", { generation: 1, outcome: "timeout" }]);
    exit.phase = "draining";
    page.crash();
    expect(events().at(-1)).toBe("renderer_recovery_suppressed");
  });
});

it("logs errors of the top frame only, without secrets", () => {
  const message = { level: "error", text: "password=hunter22 in /home/ada/x", source: "", line: 1 } as const;
  page.consoleMessage.raise({ ...message, frame: page.addFrame("https://example.test/") });
  page.consoleMessage.raise({ ...message, frame: page.topFrame });
  expect(log).toHaveLength(1);
  expect(JSON.stringify(log)).not.toMatch(/hunter22|ada/);
});

it("takes the end of the Windows session back when Windows goes on", async () => {
  window.systemEndAsked.raise();
  expect([exit.phase, exit.systemSessionEnding]).toEqual(["committed", true]);
  await clock.advance(15_000);
  expect([exit.phase, exit.systemSessionEnding]).toEqual(["running", false]);

  window.systemEndAsked.raise();
  window.systemEnding.raise();
  await clock.advance(15_000);
  expect([exit.phase, exit.isQuitting, gatewayStops]).toEqual(["committed", true, 1]);
});
