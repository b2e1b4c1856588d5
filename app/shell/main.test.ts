/*
 * Runs the whole shell on the memory host, with gateways that are real processes, and checks what
 * a user or a page would notice. The launcher's directory and the gateway ports are prepared once
 * and shared, so the shells of one test must end before the next begins. Tests steer a shell
 * through its host and its bridge, wait for phases or records, and then read the records to count
 * gateways and startup attempts.
 */
import { randomUUID } from "node:crypto";
import { copyFileSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { freeGatewayPorts } from "../../companions/gateway/testing.ts";
import type { MemoryOptions } from "../../hosts/memory/host.ts";
import { type Clock, systemClock } from "../core/clock.ts";
import type { GatewayPorts } from "../gateway/start/launch-inputs.ts";
import { installTestResources, RunningShell, type TestResources, TIMES } from "./testing.ts";

let runtime: TestResources;
let gatewayPorts: GatewayPorts;
const shells: RunningShell[] = [];
const start = (
  options: MemoryOptions = {},
  commandLine: readonly string[] = [],
  isHeldElsewhere = false,
  clock = systemClock,
) => {
  // The options come after the shared resources directory, so a test may replace that too.
  const shell = new RunningShell(
    { resourcesDir: runtime.directory, ...options },
    { clock, commandLine, environment: {}, gatewayPorts },
    isHeldElsewhere,
  );
  shells.push(shell);
  return shell;
};

beforeAll(async () => {
  runtime = await installTestResources();
  gatewayPorts = await freeGatewayPorts();
});
afterEach(async () => {
  // Taking the shells out of the list while ending them keeps the next test from ending them
  // twice. This also runs after a test that failed.
  await Promise.all(shells.splice(0).map((shell) => shell.end()));
});
afterAll(() => runtime.remove());

const isAlive = (pid: number) => {
  try {
    // Signal 0 delivers nothing: it only asks whether the process can be signalled, and throws
    // when there is no such process.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

it("starts to ready with a gateway of its own, and takes it along when it leaves", async () => {
  const shell = start({ version: "2.4.0-rc.1" });
  // An impatient user starts it again, before there is anything to show.
  void shell.host.instance.launchAgain(["pellowmarsh"]);
  await shell.untilReady();
  // The release candidate keeps its data apart, in a directory with a suffix.
  expect(shell.host.application.userDataDir).toBe(`${shell.userData}-preview`);
  expect(shell.page.document).toContain("Control UI");
  // The second launch must join the startup under way, not begin another.
  expect(shell.records.filter(({ event }) => event === "startup_stage_attempt_started")).toHaveLength(1);
  expect(await shell.ask("getGatewayConnection")).toMatchObject({ status: "ready" });

  const { rules } = shell.host.storages.mainStorage;
  // Without rules the answer would be undefined, which fails the refusals below as well as the
  // permission.
  const mayUse = (name: string, frameUrl: string) =>
    rules?.asksPermission?.({ page: shell.page, name, frameUrl, mediaTypes: [] });
  expect(await mayUse("notifications", shell.page.url)).toBe(true);
  expect(await mayUse("notifications", "https://embedded.test/")).toBe(false);
  expect(await mayUse("openExternal", shell.page.url)).toBe(false);

  const status = new Request("pellowmarsh-app://desktop/api/system/status");
  expect((await shell.host.request("pellowmarsh-app", status)).status).toBe(200);
});

it("brings a gateway back that crashed, also when the user asks for a new start meanwhile", async () => {
  const shell = start();
  await shell.untilReady();
  // Reads the newest spawn record at each call, so it names the new gateway only once that one has
  // been spawned. Without a record it gives NaN.
  const pid = () => Number(shell.records.findLast(({ event }) => event === "gateway_spawned")?.pid);
  const first = pid();
  process.kill(first, "SIGKILL");
  await shell.nextPhase("ready");
  const second = pid();
  expect(isAlive(second)).toBe(true);

  process.kill(second, "SIGKILL");
  // The restart has begun: Retry takes its place, and the user sees no error.
  await shell.nextPhase("profile");
  expect(await shell.ask("retryStartup")).toEqual({ ok: true });
  await shell.untilReady();
  expect(shell.page.sent.filter(({ event }) => event === "onBootError")).toEqual([]);
  expect(await shell.ask("getGatewayStatus")).toMatchObject({ status: "ready" });
  expect([first, second].map(isAlive)).toEqual([false, false]);
});

it("brings the gateway back after a choice that was refused, and leaves a hidden window hidden", async () => {
  const shell = start();
  await shell.untilReady();
  // The wait is set up before the request, so that a quick restart cannot pass unnoticed.
  const again = shell.nextPhase("ready");
  await shell.ask("retryStartup");
  await again;
  const [window] = shell.host.windows.allWindows;
  window?.hide();
  // Nothing creates this directory, so the choice is refused as an invalid workspace.
  shell.host.answers.choosePaths = () => [join(shell.userData, "gone")];
  const answer = shell.ask("chooseRecoveryWorkspace", {});
  await shell.nextPhase("ready");
  expect(await answer).toMatchObject({ value: { stable_code: "workspace_invalid" } });
  expect(await shell.ask("getGatewayStatus")).toMatchObject({ status: "ready" });
  // One gateway from the start, one from Retry, and one after the refused choice.
  expect(shell.records.filter(({ event }) => event === "gateway_spawned")).toHaveLength(3);
  expect(window?.isVisible).toBe(false);
});

it("leaves a hidden window hidden when the gateway returns after a Windows session that did not end", async () => {
  // The copy lies beside the original, under the name with the Windows ending, for the shell below
  // that runs as win32.
  copyFileSync(runtime.launcher, `${runtime.launcher}.exe`);
  // On Windows the application changes the letter case of paths. The gateway runs on this system, where that would be another
  // path, so this one has no capital letters.
  const userDataDir = join(tmpdir(), `shell-${randomUUID()}`);
  /** Long waits end early. */
  const clock: Clock = { ...systemClock, after: (ms, action) => systemClock.after(ms / 10, action) };
  // Only the waits shrink: 30,000 ms become 3,000, while the other clock functions stay those of
  // the system.
  const shell = start({ platform: "win32", userDataDir }, [], false, clock);
  await shell.untilReady();
  const [window] = shell.host.windows.allWindows;
  window?.hide();
  // The system asks to end the session, but nothing follows. The gateway killed next must
  // therefore still be replaced.
  window?.systemEndAsked.raise();
  const { pid } = shell.records.findLast(({ event }) => event === "gateway_spawned") ?? {};
  process.kill(Number(pid), "SIGKILL");
  await shell.nextPhase("ready");
  expect(await shell.ask("getGatewayStatus")).toMatchObject({ status: "ready" });
  expect(window?.isVisible).toBe(false);
});

it("gives its first gateway what was saved by a window that the user closed meanwhile", async () => {
  const shell = start();
  await vi.waitFor(() => expect(shell.setUp?.isVisible).toBe(true), TIMES);
  const payload = { provider: "anthropic", apiKey: "a-key", model: "a-model" };
  // Not awaited yet: the window has to close while the saving is still going on.
  const saved = shell.setUp && shell.host.callBridge(shell.setUp.page, "saveOnboarding", [payload]);
  const isWriting = () => shell.records.some(({ stage }) => stage === "settings_persist");
  // Looks every millisecond, because the close below must come soon after the writing has begun.
  await vi.waitFor(() => expect(isWriting()).toBe(true), { ...TIMES, interval: 1 });
  shell.setUp?.close();
  // The page is told that its onboarding is over, yet the settings it sent are kept, as the end of
  // the test shows.
  expect(await saved).toMatchObject({ ok: false, code: "onboarding_inactive" });
  // No gateway may run before this point, or the first one would have started without the saved
  // settings.
  expect(shell.records.map(({ event }) => event)).not.toContain("gateway_spawned");
  await shell.untilReady();
  expect(await shell.ask("getDesktopSettings")).toMatchObject({ provider: "anthropic", model: "a-model" });
  expect(shell.setUp).toBeUndefined();
});

it("invites again once it is ready when the first window could not open, and starts anew with what is saved", async () => {
  const page = join(runtime.directory, "onboarding.css");
  // Without its style sheet the onboarding window cannot open before the gateway starts. The file
  // belongs to the shared directory and is put back below, where an empty one is enough.
  rmSync(page);
  const shell = start();
  const hasFailed = () => shell.records.some(({ event }) => event === "onboarding_preboot_unavailable");
  await vi.waitFor(() => expect(hasFailed()).toBe(true), TIMES);
  writeFileSync(page, "");
  await vi.waitFor(() => expect(shell.setUp?.isVisible).toBe(true), TIMES);
  expect(await shell.ask("getGatewayStatus")).toMatchObject({ status: "ready" });
  const payload = { provider: "anthropic", apiKey: "a-key", model: "a-model" };
  // Saving restarts the gateway that already runs, so the wait for the next ready phase begins
  // before the call.
  const ready = shell.nextPhase("ready");
  const saved = shell.setUp && shell.host.callBridge(shell.setUp.page, "saveOnboarding", [payload]);
  expect(await saved).toEqual({ ok: true });
  await ready;
  expect(await shell.ask("getDesktopSettings")).toMatchObject({ provider: "anthropic", model: "a-model" });
  // The first gateway started without onboarding, the second with the saved settings.
  expect(shell.records.filter(({ event }) => event === "gateway_spawned")).toHaveLength(2);
  expect(shell.setUp).toBeUndefined();
});

it("opens the session of a link that it was started with", async () => {
  // The first entry stands for the program itself, the link follows it.
  const shell = start({}, ["pellowmarsh", "pellowmarsh://open/session/abc"]);
  await shell.untilReady();
  await vi.waitFor(() => expect(shell.records.map(({ event }) => event)).toContain("main_window_activated"));
  expect(await shell.ask("getPendingSessionDeepLink")).toBe("abc");
  // Asking takes the link away, so a page that asks again does not open the session twice.
  expect(await shell.ask("getPendingSessionDeepLink")).toBeNull();
});

it("hands its link over to the instance that runs, and touches nothing of it", async () => {
  // The last argument makes the instance lock count as held by another instance.
  const shell = start({}, ["pellowmarsh", "pellowmarsh://open"], true);
  await vi.waitFor(() => expect(shell.exitStatus).toBe(0), TIMES);
  expect(shell.records.map(({ event }) => event).slice(0, 3)).toEqual([
    "launch",
    "single_instance_deep_link_forwarded",
    "launch_aborted_lock_held",
  ]);
  // Only the log directory was made, and no window was opened.
  expect([readdirSync(shell.userData), shell.host.windows.allWindows]).toEqual([["logs"], []]);
});
