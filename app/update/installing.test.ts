import { randomUUID } from "node:crypto";
import { copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { freeGatewayPorts, installTestRuntime } from "../../companions/gateway/testing.ts";
import { systemClock } from "../core/clock.ts";
import { RunningShell } from "../shell/testing.ts";
import { ReleaseServer, TestWindows } from "./testing.ts";

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
let gatewayPorts: Awaited<ReturnType<typeof freeGatewayPorts>>;
let releases: ReleaseServer;
let windows: TestWindows;
let shell: RunningShell;

beforeAll(async () => {
  runtime = await installTestRuntime();
  copyFileSync(runtime.launcher, `${runtime.launcher}.exe`);
  gatewayPorts = await freeGatewayPorts();
  const controlUi = join(runtime.directory, "runtime", "gateway", "control-ui-dist");
  mkdirSync(controlUi, { recursive: true });
  writeFileSync(join(controlUi, "desktop.html"), "<title>Control UI</title>");
  for (const name of ["onboarding.js", "onboarding.css"]) writeFileSync(join(runtime.directory, name), "");
});
afterAll(() => runtime.remove());

beforeEach(async () => {
  releases = new ReleaseServer(runtime.directory);
  releases.offer({ version: "2.5.0" });
  await releases.start();
  windows = new TestWindows();
});
afterEach(async () => {
  await shell.end();
  await releases.end();
});

/** The whole application as an installed one on Windows. */
async function start() {
  shell = new RunningShell(
    // There the letter case of a path tells nothing, so the gateway, which runs here, must find none to differ in.
    {
      platform: "win32",
      resourcesDir: runtime.directory,
      userDataDir: join(tmpdir(), `updates-${randomUUID()}`),
    },
    {
      clock: systemClock,
      commandLine: [],
      gatewayPorts,
      updates: {
        release: releases.settings,
        executablePath: windows.executablePath,
        runPowerShell: windows.runPowerShell,
      },
    },
  );
  await shell.untilReady();
}

it("finds a release on the mirror, and a newer one on the code host when the mirror is down", async () => {
  await start();
  expect(await shell.ask("checkForUpdates")).toMatchObject({ latestVersion: "2.5.0", source: "oss" });
  await vi.waitFor(async () =>
    expect(await shell.ask("getUpdateState")).toMatchObject({ status: "downloaded" }),
  );
  releases.offer({ version: "2.6.0" });
  releases.control.setFaults([{ id: "down", at: "releases GET /mirror/*", do: "status", status: 503 }]);
  expect(await shell.ask("checkForUpdates")).toMatchObject({ latestVersion: "2.6.0", source: "github" });
  const heard = shell.page.sent.filter(({ event }) => event === "onUpdateState");
  expect(heard.length).toBeGreaterThan(4);
});
