/*
 * Drives relaunchToUpdate from a downloaded release to its end: the installer starts, the update
 * falls back to downloaded, or another operation takes over. The tests count gateway stops and
 * started installers, which shows how far an attempt came before it ended. After a failed attempt
 * they also check that the application can go on working.
 */
import { ChildProcess } from "node:child_process";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import { TestUpdates } from "../testing.ts";

let clock: FakeClock;
let test: TestUpdates;
// Every test begins with 2.5.0 downloaded and a fresh clock, so none depends on what another left
// behind.
beforeEach(async () => {
  clock = new FakeClock(Date.now());
  test = new TestUpdates();
  test.releases.offer({ version: "2.5.0" });
  await test.start({ clock });
  await test.ask("checkForUpdates");
  await test.until("downloaded");
});
afterEach(() => test.clear());

function expectRunning() {
  const { exit, writers } = test.ground;
  expect([exit.isStaying, exit.isQuitting, writers.closed]).toEqual([true, false, false]);
}

it("gives writers half a minute, and then lets them go on", async () => {
  const finish = test.ground.writers.begin("save settings");
  // Not awaited: the request can't settle before the clock below has moved.
  const applied = test.ask("relaunchToUpdate");
  // Once the update waits for them, no other writer may begin.
  while (!test.ground.writers.closed) await clock.advance(0);
  // The loop above advances by 0, so the full wait is still ahead: 29,999 ms leave it applying,
  // and 1 more makes the 30,000 that end it.
  await clock.advance(29_999);
  expect(test.state.status).toBe("applying");
  await clock.advance(1);
  expect(await applied).toMatchObject({
    status: "downloaded",
    error: "Pellowmarsh is still saving changes. Let it finish, then try installing again.",
  });
  expectRunning();
  // A gateway that is still starting is not given up.
  expect([test.gatewayStops, test.watchesResumed, test.installers]).toEqual([0, 1, []]);
  expect(test.reports.at(-1)).toMatchObject({
    outcome: "timeout",
    updateStage: "install",
    errorCode: "install_failed",
  });
  // The timeout left the download on offer, so the same request succeeds once the writer is done.
  finish();
  await test.ask("relaunchToUpdate");
  expect([test.gatewayStops, test.installers.length]).toEqual([1, 1]);
  // Nothing leads back from there.
  expect(test.ground.exit).toMatchObject({ phase: "committed", updateInstallHandoffReady: true });
});

it("begins nothing while the user is asked whether to quit", async () => {
  test.isQuestionOpen = true;
  expect(await test.ask("relaunchToUpdate")).toMatchObject({ status: "downloaded", error: null });
  // Looks through everything published, since the final status alone would hide a short change to
  // applying.
  expect(test.published.map(({ status }) => status)).not.toContain("applying");
});

it("stays when a sign-in could not be saved", async () => {
  test.saveAccounts = async () => {
    throw new Error("ENOSPC");
  };
  expect(await test.ask("relaunchToUpdate")).toMatchObject({
    status: "downloaded",
    errorCode: "install_failed",
  });
  expectRunning();
  // No gateway was stopped: this failure comes before that step, unlike the ones at the last look
  // below, which count one stop.
  expect([test.gatewayStops, test.installers]).toEqual([0, []]);
});

// The rows hold functions because `test` doesn't exist yet when the table is built.
it.each<[string, () => unknown]>([
  ["somebody writes", () => vi.spyOn(test.ground.writers, "activeCount", "get").mockReturnValue(1)],
  ["a gateway lives", () => test.livingGateways.push(new ChildProcess())],
])("starts no installer when %s at the last look", async (_, disturb) => {
  disturb();
  expect(await test.ask("relaunchToUpdate")).toMatchObject({
    status: "downloaded",
    errorCode: "install_failed",
  });
  expectRunning();
  expect([test.gatewayStops, test.installers]).toEqual([1, []]);
});

it("leaves the application to a repair that has begun meanwhile, and asks for the user's quit again", async () => {
  const { exit, writers } = test.ground;
  const applied = test.ask("relaunchToUpdate");
  await test.until("applying");
  exit.quitRequestedDuringUpdateDrain = true;
  const repair = writers.close("recovery");
  await applied;
  expect(test.logged("update_windows_superseded")).toHaveLength(1);
  // The writers stay closed after the update has given up, because this closure belongs to the
  // repair. They open again only with its own token below.
  expect(writers.closed).toBe(true);
  expect(test.host.asked("quit")).toHaveLength(1);
  writers.reopen(repair);
  expectRunning();
  expect([test.gatewayStops, test.installers]).toEqual([0, []]);
});
