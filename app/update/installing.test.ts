/*
 * Drives a whole running application from a downloaded update to the moment an installer takes
 * over, or fails to. The central rule is that no gateway lives when an installer begins, and that
 * the application works again with a gateway when the handover fails. Gateways are real processes,
 * looked up by the process ids in the shell's records. Each test calls ready() before it uses the
 * shell, directly or in a nested hook, and afterEach ends that shell. Tests change the module's
 * variables while the shell runs, and the wrappers in ready() pick the new values up.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { copyFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { ControlDirectory } from "../../companions/common/control.ts";
import { freeGatewayPorts, isProcessAlive } from "../../companions/gateway/testing.ts";
import { chooseEntry, type MemoryOptions } from "../../hosts/memory/host.ts";
import { type Clock, systemClock } from "../core/clock.ts";
import type { Question } from "../platform/dialogs.ts";
import { installTestResources, RunningShell, type TestResources, TIMES } from "../shell/testing.ts";
import { ReleaseServer, TestWindows } from "./testing.ts";
import type { DesktopUpdateSnapshot } from "./update-snapshot.ts";
import type { RunWindowsPowerShellJson } from "./windows/windows-powershell.ts";

/**
 * Installed once and shared by the tests of this file, as are the ports. The server, the Windows
 * answers and the shell are made anew for each test.
 */
let runtime: TestResources;
let gatewayPorts: Awaited<ReturnType<typeof freeGatewayPorts>>;
let releases: ReleaseServer;
let windows: TestWindows;
let shell: RunningShell;
/** The gateways that lived when an installer began. */
let installerSaw: number[][];
/** What becomes of an installer. */
let startInstaller: () => ChildProcess;
/**
 * Node printing its version serves as an installer that begins properly and soon ends.
 */
const succeed = () => spawn(process.execPath, ["--version"], { stdio: "ignore" });
let powerShell: RunWindowsPowerShellJson;
let companions: ControlDirectory;

beforeAll(async () => {
  runtime = await installTestResources();
  copyFileSync(runtime.launcher, `${runtime.launcher}.exe`);
  gatewayPorts = await freeGatewayPorts();
});
afterAll(() => runtime.remove());

beforeEach(async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  releases = new ReleaseServer(runtime.directory);
  // The same version stands in the installer's name that ready() expects, so the two must change
  // together.
  releases.offer({ version: "2.5.0" });
  await releases.start();
  windows = new TestWindows();
  installerSaw = [];
  startInstaller = succeed;
  powerShell = windows.runPowerShell;
  companions = new ControlDirectory(join(runtime.directory, "companions"));
  // The directory outlives a single test, so faults set by an earlier one are cleared here.
  companions.setFaults([]);
});
afterEach(async () => {
  await shell.end();
  await releases.end();
});

/**
 * Every gateway that was started, in order, including those that have ended. Comparing this with
 * living() shows whether one was replaced.
 */
const gateways = () =>
  shell.records.filter(({ event }) => event === "gateway_spawned").map(({ pid }) => Number(pid));
const living = () => gateways().filter(isProcessAlive);
const state = () => shell.ask("getUpdateState") as Promise<DesktopUpdateSnapshot>;
const phases = () => shell.records.filter(({ event }) => event === "desktop_exit_phase").map(({ to }) => to);

/** An installed application with an update that is ready. `limits` are time limits that end earlier. */
async function ready(limits: Readonly<Record<number, number>> = {}, options: MemoryOptions = {}) {
  const clock: Clock = {
    ...systemClock,
    // Swaps a time limit by its exact length: { 80000: 300 } ends an 80000 ms timer after 300 ms
    // and leaves the others alone. A limit that changes in the application must change in the
    // tests too, or the swap has no effect.
    after: (milliseconds, action, options) =>
      systemClock.after(limits[milliseconds] ?? milliseconds, action, options),
  };
  shell = new RunningShell(
    // On Windows, the application compares paths in lower case. The gateway, which runs here, doesn't: so this path has no
    // capitals.
    {
      platform: "win32",
      resourcesDir: runtime.directory,
      userDataDir: join(tmpdir(), `updates-${randomUUID()}`),
      ...options,
    },
    {
      clock,
      environment: companions.environment,
      commandLine: [],
      gatewayPorts,
      updates: {
        release: releases.settings,
        executablePath: windows.executablePath,
        // Calls through the variable instead of passing its present value, so a test can replace
        // powerShell after the shell has started.
        runPowerShell: (script, input) => powerShell(script, input),
        startInstaller: (path, words) => {
          expect([path.endsWith("Pellowmarsh-2.5.0-win-x64.exe"), words]).toEqual([true, ["--updated"]]);
          // Noted before the process starts. An empty inner list means that no gateway lived at
          // that moment; an empty outer list means that no installer was started at all.
          installerSaw.push(living());
          return startInstaller();
        },
      },
    },
  );
  shell.host.answers.checkForUpdate = () => ({ available: true, version: "2.5.0" });
  await shell.untilReady();
  await shell.ask("checkForUpdates");
  await vi.waitFor(async () => expect(await state()).toMatchObject({ status: "downloaded" }), TIMES);
}

/** Completes when the n-th gateway serves, and the profile can be written to again. */
async function untilGatewayIsBack(count = 2) {
  // The count covers ended gateways too, so it is 2 after one restart. Only the newest may live,
  // which also proves that the former one is gone.
  await vi.waitFor(async () => {
    expect(await shell.ask("getGatewayStatus")).toMatchObject({ status: "ready" });
    expect(gateways()).toHaveLength(count);
    expect(living()).toEqual(gateways().slice(-1));
  }, TIMES);
  expect(phases().at(-1)).toBe("running");
  expect(await shell.ask("accountAction", "refresh")).toMatchObject({ status: "signed_out" });
}

const question = () => shell.host.windows.allWindows.find(({ options }) => options.card);

/** The user says whether an installer may end what runs. */
async function answer(response: "confirm" | "cancel") {
  // The dialog opens some time after the request, so this waits for it before it responds.
  const dialog = await vi.waitUntil(question, TIMES);
  shell.host.tellBridge(dialog.page, "quitDialogRespond", response);
}

const hasEnded = () => vi.waitFor(() => expect(shell.hasEnded).toBe(true), TIMES);

it("gives the application to the installer when nobody works in it any more", async () => {
  await ready();
  // Without a living gateway here, the empty list expected below would prove nothing.
  expect(living()).toHaveLength(1);
  await shell.ask("relaunchToUpdate");
  await hasEnded();
  // One installer began, and it saw no gateway.
  expect(installerSaw).toEqual([[]]);
  expect(shell.host.windows.allWindows).toEqual([]);
});

it("asks like a quit before it ends open pages, and keeps them until an installer has begun", async () => {
  await ready();
  const opened = await shell.ask("createWorkbenchSurface", {
    version: 4,
    surfaceId: "form",
    kind: "url-preview",
    payload: { url: "https://form.example/", scopeId: "one" },
  });
  expect(opened).toMatchObject({ ok: true });
  const page = shell.host.views.allViews[0]?.page;

  // Not awaited yet: the request is settled only after the dialog is answered, so waiting here
  // would block the test.
  const declined = shell.ask("relaunchToUpdate");
  await answer("cancel");
  expect(await declined).toMatchObject({ status: "downloaded", errorCode: null });
  // Declining comes before any phase of an exit: the gateway still runs and the page is still
  // open.
  expect([phases(), living().length, page?.isDestroyed]).toEqual([[], 1, false]);

  // For a missing program, spawn returns a child process and reports the error later through an
  // event. So the failure arrives after the installer was asked to start.
  startInstaller = () => spawn(join(runtime.directory, "no-such-program"));
  const failed = shell.ask("relaunchToUpdate");
  await vi.waitUntil(question, TIMES);
  // The quit arrives while the question about the update is still open. The first answer therefore
  // belongs to the update, and the next one to the quit.
  shell.host.application.quit();
  await answer("confirm");
  expect(await failed).toMatchObject({ status: "downloaded", errorCode: "install_failed" });
  // The quit has waited for the installer.
  await answer("cancel");
  expect(page?.isDestroyed).toBe(false);
  await untilGatewayIsBack();

  startInstaller = succeed;
  // Left without an await, because the application ends during this request.
  void shell.ask("relaunchToUpdate");
  await answer("confirm");
  await hasEnded();
  // Two attempts to start an installer: the missing program and the one that worked. The declined
  // request added none.
  expect(installerSaw).toEqual([[], []]);
});

it("goes on when the installer can't begin, and tries again when the user does", async () => {
  await ready();
  startInstaller = () => spawn(join(runtime.directory, "no-such-program"));
  expect(await shell.ask("relaunchToUpdate")).toMatchObject({
    status: "downloaded",
    errorCode: "install_failed",
    error: "The update installer could not be opened. Please try again.",
  });
  // A second gateway shows that the first had already been stopped when the installer failed.
  await untilGatewayIsBack();
  startInstaller = succeed;
  await shell.ask("relaunchToUpdate");
  await hasEnded();
  expect(installerSaw).toEqual([[], []]);
});

it("starts no installer that has changed while the gateway stopped", async () => {
  await ready();
  // The signature changes only after the script with InstallLocation has been answered. The checks
  // up to then see a good file, and a later look has to notice the change.
  powerShell = async (script, input) => {
    const answer = await windows.runPowerShell(script, input);
    // The signature was looked at just before.
    if (script.includes("InstallLocation")) windows.signature = { status: "HashMismatch" };
    return answer;
  };
  expect(await shell.ask("relaunchToUpdate")).toMatchObject({ errorCode: "signature_unavailable" });
  // The restart proves that the gateway had stopped before the change was noticed, so the last
  // check does come after the stop.
  await untilGatewayIsBack();
  expect(installerSaw).toEqual([]);
});

it("stops nothing when it isn't clear which installation the installer would replace", async () => {
  await ready();
  const [installation] = windows.installations as object[];
  // Three unclear cases: no installation, the same one listed twice, and a single one at another
  // path.
  for (const installations of [[], [installation, installation], [{ scope: "CurrentUser", path: "D:\\x" }]]) {
    windows.installations = installations;
    const answer = (await shell.ask("relaunchToUpdate")) as DesktopUpdateSnapshot;
    expect(answer).toMatchObject({ status: "downloaded", errorCode: "install_failed" });
    expect(answer.error).toContain("could not be identified uniquely");
  }
  // No gateway ended and none was added over the three attempts.
  expect(living()).toEqual(gateways());
  // Compared as sets because the phases repeat with each attempt. What matters is that no phase
  // beyond "deferred" was reached.
  expect(new Set(phases())).toEqual(new Set(["deferred", "running"]));
});

it("goes on with the gateway that didn't stop in time, as soon as that has ended", async () => {
  // Cuts the 80000 ms limit to 300 ms, so the test needn't wait it out.
  await ready({ 80000: 300 });
  companions.setFaults([{ id: "stubborn", at: "gateway stop", do: "hang" }]);
  expect(await shell.ask("relaunchToUpdate")).toMatchObject({
    status: "downloaded",
    error: "Pellowmarsh could not stop the local runtime. Try relaunching to update again.",
  });
  // The update has given up, but the gateway that hangs is still there, and no second one was
  // started beside it.
  expect([installerSaw, living()]).toEqual([[], gateways()]);
  // Cleared before the process is killed, so the gateway that follows doesn't get the same fault.
  companions.setFaults([]);
  process.kill(gateways()[0] ?? 0, "SIGKILL");
  await untilGatewayIsBack();
});

describe("while an update is being checked", () => {
  /** Lets PowerShell answer. */
  let answer: () => void;
  let applied: Promise<unknown>;
  beforeEach(async () => {
    // How long Windows may take to call the end of a session off.
    await ready({ 15000: 1000 });
    // One promise holds back all the scripts. After answer() has been called, later scripts run
    // without a wait.
    const waits = new Promise<void>((resolve) => {
      answer = resolve;
    });
    powerShell = async (script, input) => {
      await waits;
      return windows.runPowerShell(script, input);
    };
    applied = shell.ask("relaunchToUpdate");
    // Each test below thus begins with the update deferred and its check still open.
    await vi.waitFor(() => expect(phases()).toEqual(["deferred"]), TIMES);
  });

  it("a quit waits, and is carried out also when the update fails", async () => {
    // An error in place of the list makes the check fail once PowerShell may answer.
    windows.installations = new Error("The registry is closed.");
    shell.host.application.quit();
    expect(shell.hasEnded).toBe(false);
    answer();
    await applied;
    await hasEnded();
    // Still one gateway in all: the failed update started no new one, because the waiting quit
    // went ahead.
    expect([installerSaw, gateways().length]).toEqual([[], 1]);
  });

  it("a signal leaves the installer the exit, also while the gateway stops", async () => {
    // The delay keeps the application in "draining" long enough for the second signal to arrive
    // there.
    companions.setFaults([{ id: "slow", at: "gateway stop", do: "delay", ms: 1000 }]);
    // The first signal falls into the check, the second into the stop of the gateway. Neither may
    // end the application before the installer has begun.
    shell.signal();
    answer();
    await vi.waitFor(() => expect(phases().at(-1)).toBe("draining"), TIMES);
    shell.signal();
    await hasEnded();
    expect(installerSaw).toEqual([[]]);
  });

  it("the end of the Windows session comes first, and everything goes on when that is called off", async () => {
    const [window] = shell.host.windows.allWindows;
    window?.systemEndAsked.raise();
    answer();
    expect(await applied).toMatchObject({ status: "downloaded", errorCode: "install_failed" });
    // The update has failed, but the phase stays "committed" for the session's end. It returns to
    // "running" when the limit runs out, which is shortened here from 15000 to 1000 ms.
    expect(phases().at(-1)).toBe("committed");
    await vi.waitFor(() => expect(phases().at(-1)).toBe("running"), TIMES);
    expect([installerSaw, living()]).toEqual([[], gateways()]);
  });
});

describe("on macOS", () => {
  /** The gateways that lived when the system's updater began. */
  let updaterSaw: number[][];
  // Runs after the outer beforeEach, so the server and the Windows answers exist already. The
  // platform given here replaces the win32 of ready().
  beforeEach(async () => {
    updaterSaw = [];
    await ready({}, { platform: "darwin", arch: "arm64" });
    shell.host.answers.prepareUpdate = () => void updaterSaw.push(living());
  });
  const menu = () => chooseEntry(shell.host.menus.applicationMenu, "Pellowmarsh", "Relaunch to Update");
  const dialogs = () => shell.host.asked("askUser") as Question[];

  it("offers updates in the menu only while the user allows network reporting", async () => {
    const turnReporting = async (isOff: boolean) => {
      // The wait is set up before the setting is saved. Set up afterwards, it could miss the phase
      // and never complete.
      const isBack = shell.nextPhase("ready");
      await shell.ask("saveDesktopSettings", { disableNetworkObservability: isOff });
      await isBack;
    };
    const check = () => chooseEntry(shell.host.menus.applicationMenu, "Pellowmarsh", "Check for Updates…");
    await turnReporting(true);
    // The function itself is handed over, not its result, so that expect can catch what it throws.
    expect(check).toThrow("no entry");
    await turnReporting(false);
    check();
  });

  it("gives the application to the system's updater", async () => {
    menu();
    await hasEnded();
    expect([updaterSaw, dialogs()]).toEqual([[[]], []]);
  });

  it("goes on when the updater refuses, at once or much later, and tries again when the user does", async () => {
    const { answers, updater } = shell.host;
    shell.host.fail("updater.quitAndInstall", new Error("busy"));
    expect(await shell.ask("relaunchToUpdate")).toMatchObject({
      status: "downloaded",
      latestVersion: "2.5.0",
    });
    await untilGatewayIsBack();
    // Null takes the failure away again, so the next attempt gets as far as prepareUpdate.
    shell.host.fail("updater.quitAndInstall", null);

    const [window] = shell.host.windows.allWindows;
    // Hidden on purpose: the second message must then appear without a window, and the window must
    // stay hidden after the restart.
    window?.hide();
    answers.prepareUpdate = async () => {
      await sleep(100);
      // Two failures in a row for one attempt. The dialogs below show that only the first is
      // reported.
      for (const word of ["signature", "again"]) updater.failed.raise({ error: new Error(word) });
    };
    // The refusal comes 100 ms later, so the request is answered with "applying" before anything
    // has gone wrong.
    expect(await shell.ask("relaunchToUpdate")).toMatchObject({ status: "applying" });
    // Three gateways in all: the first one and one after each of the two refusals.
    await untilGatewayIsBack(3);
    expect(dialogs()).toMatchObject([
      { window, detail: "busy" },
      { window: null, detail: "signature" },
    ]);
    expect(window?.isVisible).toBe(false);

    answers.prepareUpdate = () => void updaterSaw.push(living());
    menu();
    await hasEnded();
    expect(updaterSaw).toEqual([[]]);
  });

  it("opens again when the updater refuses after it has closed every window", async () => {
    const { updater, windows } = shell.host;
    // Stops listening before it raises the failure, so a later closing of the windows, such as at
    // the end of the test, raises no second one.
    const stopListening = windows.lastClosed.listen(() => {
      stopListening();
      updater.failed.raise({ error: new Error("No space left on the disk.") });
    });
    // The windows close during this request, so it may be rejected. The outcome is judged by the
    // window and the gateway that come back.
    await shell.ask("relaunchToUpdate").catch(() => {});
    await vi.waitFor(() => expect(windows.allWindows).toHaveLength(1), TIMES);
    await shell.untilReady();
    await untilGatewayIsBack();
    expect(windows.allWindows[0]?.isVisible).toBe(true);
  });
});
