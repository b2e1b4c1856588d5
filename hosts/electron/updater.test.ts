import { EventEmitter } from "node:events";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import http from "node:http";
import { createRequire } from "node:module";
import os, { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ReleaseServer } from "../../app/update/testing.ts";
import type { Fault } from "../../companions/common/control.ts";
import { appUpdateConfig } from "../../tools/app-update-config.ts";
import { FakeClock } from "../memory/fake-clock.ts";
import { ElectronUpdater } from "./updater.ts";

/** The engine's own updater on macOS. */
const engineUpdater = vi.hoisted(() => ({ value: null as unknown as EventEmitter }));
vi.mock("electron", () => ({
  get autoUpdater() {
    return engineUpdater.value;
  },
}));

/** As much of the engine as the library asks for, so that the library itself is tested too. */
function pretendEngine(folder: string, sent: unknown[]): void {
  const require = createRequire(import.meta.url);
  const app = Object.assign(new EventEmitter(), {
    isPackaged: true,
    getVersion: () => "2.4.0",
    getName: () => "Pellowmarsh",
    getPath: () => folder,
    whenReady: async () => {},
    quit: () => {},
  });
  engineUpdater.value = Object.assign(new EventEmitter(), {
    setFeedURL: () => {},
    checkForUpdates: () => {},
    quitAndInstall: () => heard.push("installs"),
  });
  const engine = {
    app,
    autoUpdater: engineUpdater.value,
    net: {
      request: (options: http.RequestOptions) => {
        sent.push(
          options.headers && "x-user-staging-id" in options.headers && options.headers["x-user-staging-id"],
        );
        return http.request(options);
      },
    },
    session: { fromPartition: () => ({}) },
  };
  const path = require.resolve("electron");
  require.cache[path] = Object.assign(Object.create(null), { id: path, loaded: true, exports: engine });
}

let folder: string;
let releases: ReleaseServer;
let clock: FakeClock;
let updater: ElectronUpdater;
let heard: unknown[];
/** What the application says of an installer for Windows. */
let isOurs: boolean;
/** The id in each request. */
let sent: unknown[];
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "updater-"));
  writeFileSync(join(folder, "app-update.yml"), appUpdateConfig());
  pretendSystem("win32");
  vi.stubEnv("LOCALAPPDATA", folder);
  vi.spyOn(os, "homedir").mockReturnValue(folder);
  sent = [];
  pretendEngine(folder, sent);
  releases = new ReleaseServer(folder);
  releases.offer({ version: "2.5.0" });
  await releases.start();
  clock = new FakeClock();
  updater = new ElectronUpdater(undefined, clock);
  isOurs = true;
  updater.configure({
    requestHeaders: { "x-user-staging-id": "nobody" },
    log: () => {},
    verifyWindowsInstaller: async () => {
      if (!isOurs) throw new Error("not ours");
    },
  });
  heard = [];
  updater.downloaded.listen(({ version }) => heard.push(version));
  updater.failed.listen(({ error }) => heard.push(error.name));
});
afterEach(async () => {
  await releases.end();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

const thisProcess = process;
const pretendSystem = (platform: string) =>
  vi.stubGlobal(
    "process",
    Object.create(thisProcess, {
      platform: { value: platform },
      arch: { value: "arm64" },
      resourcesPath: { value: folder },
    }),
  );
const fail = (fault: Partial<Fault>) =>
  releases.control.setFaults([{ id: "0", do: "hang", at: "", ...fault }]);
const offer = (version: string, allowLowerVersion = false) =>
  updater.setFeed({
    base: `${releases.address}/mirror/v${version}`,
    channel: "latest",
    allowLowerVersion,
  });

it.each([
  ["win32", "Pellowmarsh-2.5.0-win-x64.exe"],
  ["darwin", "Pellowmarsh-2.5.0-mac-arm64.zip"],
])(
  "finds a release on %s, fetches it when it is told to, and tells nobody who it is",
  async (system, file) => {
    pretendSystem(system);
    offer("2.5.0");
    expect(await updater.check()).toEqual({ available: true, version: "2.5.0" });
    expect(releases.asked).toHaveLength(1);
    await updater.download();
    expect([heard, sent]).toEqual([["2.5.0"], ["nobody", "nobody"]]);
    const caches = system === "darwin" ? join("Library", "Caches") : "";
    expect(existsSync(join(folder, caches, "pellowmarsh-desktop-updater", "pending", file))).toBe(true);
  },
);

it("offers an older version only to who may take one", async () => {
  releases.offer({ version: "2.3.0" });
  offer("2.3.0");
  expect(await updater.check()).toMatchObject({ available: false });
  offer("2.3.0", true);
  expect(await updater.check()).toEqual({ available: true, version: "2.3.0" });
});

it("takes no file with other bytes than the feed says", async () => {
  fail({ at: "releases GET *.exe", do: "wrong", times: 1 });
  offer("2.5.0");
  await updater.check();
  await expect(updater.download()).rejects.toThrow("sha512 checksum mismatch");
  expect(heard).toEqual(["Error"]);
  await updater.download();
  expect(heard).toEqual(["Error", "2.5.0"]);
});

it("takes no installer on Windows that the application refuses", async () => {
  isOurs = false;
  offer("2.5.0");
  await updater.check();
  await expect(updater.download()).rejects.toThrow("not ours");
  expect(heard).toEqual(["Error"]);
  isOurs = true;
  await updater.download();
  expect(heard).toEqual(["Error", "2.5.0"]);
});

it("installs once on macOS, also after tries that were refused", async () => {
  pretendSystem("darwin");
  offer("2.5.0");
  await updater.check();
  await updater.download();
  for (let refused = 0; refused < 2; refused++) {
    updater.quitAndInstall();
    engineUpdater.value.emit("error", new Error("signature"));
  }
  updater.quitAndInstall();
  engineUpdater.value.emit("update-downloaded");
  expect(heard).toEqual(["2.5.0", "Error", "Error", "installs"]);
});

it("gives up a check after a minute, and hears no more of it", async () => {
  fail({ at: "releases GET *.yml", do: "delay", ms: 400, times: 1 });
  offer("2.5.0");
  const silent = expect(updater.check()).rejects.toThrow("did not answer in time");
  await vi.waitFor(() => expect(releases.asked).toHaveLength(1));
  await clock.advance(60_000);
  await silent;
  releases.offer({ version: "2.6.0" });
  offer("2.6.0");
  expect(await updater.check()).toEqual({ available: true, version: "2.6.0" });
  // The first one fails only now: its release has gone.
  await sleep(500);
  expect(heard).toEqual([]);
});

it("ends a download after an hour, before another one begins", async () => {
  fail({ at: "releases GET *.exe", do: "hang", times: 1 });
  offer("2.5.0");
  await updater.check();
  const silent = expect(updater.download()).rejects.toThrow("cancelled");
  await vi.waitFor(() => expect(releases.asked).toHaveLength(2));
  await clock.advance(60 * 60 * 1000);
  await silent;
  await updater.download();
  expect(heard).toEqual(["2.5.0"]);
});

it("tells later that the installer could not begin", async () => {
  expect(() => updater.quitAndInstall()).toThrow("No update has been downloaded.");
  offer("2.5.0");
  await updater.check();
  await updater.download();
  // The installer is no program here.
  updater.quitAndInstall();
  expect(heard).toEqual(["2.5.0"]);
  await vi.waitFor(() => expect(heard).toEqual(["2.5.0", "Error"]));
});
