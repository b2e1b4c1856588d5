import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { systemClock } from "../../app/core/clock.ts";
import { startShell } from "../../app/shell/main.ts";
import { installTestResources, TIMES } from "../../app/shell/testing.ts";
import { freeGatewayPorts } from "../../companions/gateway/testing.ts";
import * as engine from "./engine-in-memory.ts";
import { createElectronPlatform } from "./host.ts";

vi.mock("electron", () => import("./engine-in-memory.ts"));

/** The page of the window that has this title, once the window is shown. */
function shown(title: string): Promise<engine.Contents> {
  return vi.waitFor(() => {
    const window = [...engine.BrowserWindow.open].find((one) => one.title === title && one.isVisible());
    if (!window) throw new Error(`There is no window "${title}".`);
    return window.webContents;
  }, TIMES);
}

/** The user quits, and says so again when there is a question. */
async function quit(exitNow: () => never): Promise<void> {
  engine.app.quit();
  await vi.waitFor(() => {
    for (const { webContents } of engine.BrowserWindow.open) {
      engine.tellBridge(webContents, "quitDialogRespond", "confirm");
    }
    expect(exitNow).toHaveBeenCalledWith(0);
  }, TIMES);
}

test("the whole application comes up on the engine, opens a router's page, and ends", async () => {
  const runtime = await installTestResources();
  const userDataDir = mkdtempSync(join(tmpdir(), "pellowmarsh-engine-"));
  const facts = { resourcesDir: runtime.directory, userDataDir };
  const platform = createElectronPlatform({ pageScriptsDir: "/", ...facts });
  // The real one does not return; here the test goes on.
  const exitNow = vi.fn<() => never>();
  platform.application.exitNow = exitNow;
  startShell(platform, {
    clock: systemClock,
    commandLine: [],
    gatewayPorts: await freeGatewayPorts(),
    environment: {
      ...process.env,
      PELLOWMARSH_DESKTOP_SECRET_STORAGE: "plain",
      PELLOWMARSH_DESKTOP_DISABLE_AUTO_UPDATE: "1",
    },
    onSignal: () => {},
    onUncaughtFailure: () => {},
  });
  engine.app.becomeReady();
  try {
    await engine.callBridge(await shown("Set up Pellowmarsh"), "skipOnboarding");
    const controlUi = await shown("Pellowmarsh");
    await vi.waitFor(() => expect(JSON.stringify(controlUi.heard)).toContain('"phaseId":"ready"'), TIMES);

    const url = "http://192.168.0.1/";
    const tab = { version: 4, surfaceId: "tab", kind: "url-preview", payload: { url, scopeId: "chat" } };
    expect(await engine.callBridge(controlUi, "createWorkbenchSurface", tab)).toMatchObject({ ok: true });
    const router = engine.webContents.getAllWebContents().find((page) => page.getURL() === url);
    const question = { isProxy: false, scheme: "basic", host: "192.168.0.1", port: 80, realm: "Router" };
    engine.app.emit("login", { preventDefault() {} }, router, { url }, question, () => {});
    await shown("Sign in to preview");
  } finally {
    await quit(exitNow);
    for (const path of [runtime.directory, userDataDir]) await rm(path, { recursive: true, force: true });
  }
});
