/*
 * Plays the next start of the application against running processes and real files, with a new
 * profile for each test. `orphan()` leaves a gateway and its ownership record in place, and
 * `recover()` then builds its objects anew, so what one run knows of another comes from disk.
 * Faults set on `profile.control` make the gateway refuse or hang at a named step. The tests then
 * compare the logged events, the record file and which processes still live; the events add up
 * over the runs within one test.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import {
  finished,
  freePort,
  installTestRuntime,
  isProcessAlive,
  TestProfile,
} from "../../../companions/gateway/testing.ts";
import { type Clock, systemClock } from "../../core/clock.ts";
import { primaryProfilePaths } from "../../core/profile-paths.ts";
import { GatewayRuntimes } from "../../profile/recovery/gateway-runtime.ts";
import { LaunchFiles } from "../launch-files.ts";
import { desktopProfileFingerprint } from "../ownership/desktop-gateway-ownership.ts";
import { OrphanGatewayRecovery } from "./orphan-recovery.ts";
import { OrphanTasks } from "./orphan-tasks.ts";

/** A hundred times as fast, so that the tests needn't wait. */
const quickClock: Clock = {
  wall: () => systemClock.wall() * 100,
  monotonic: () => systemClock.monotonic() * 100,
  // Readings and timers have to scale together, or a loop that sleeps until a deadline would
  // misjudge it. The 80,000 ms that an orphan gets to release the profile pass in 800 real
  // milliseconds.
  after: (milliseconds, action) => systemClock.after(milliseconds / 100, action),
};

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
let profile: TestProfile;
let events: string[];

beforeAll(async () => {
  runtime = await installTestRuntime();
});
afterAll(() => runtime.remove());
beforeEach(() => {
  profile = new TestProfile(runtime.launcher);
  events = [];
});
afterEach(() => profile.remove());

/**
 * Gives a new object at each call, so a launch that a test keeps reaches the recovery through the
 * user data directory and not through memory.
 */
const launchFiles = () => new LaunchFiles({ log: () => {}, profiles: { userDataDir: profile.userData } });

/** What the next run of the application does. Completes when its work in the background has ended, too. */
async function recover(clock?: Clock): Promise<OrphanGatewayRecovery> {
  const active = primaryProfilePaths(profile.userData);
  const { directory: resourcesDir } = runtime;
  const application = { isPackaged: true, platform: process.platform, appDir: "", resourcesDir };
  // Gets no clock, even when the recovery runs on the quick one: ending real processes keeps its
  // real time budget.
  const tasks = new OrphanTasks({
    log: () => {},
    profiles: { active },
    runtimes: new GatewayRuntimes({ application, environment: process.env, homeDir: "" }),
    launchFiles: launchFiles(),
  });
  const cleanups: Promise<void>[] = [];
  const recovery = new OrphanGatewayRecovery({
    log: (event, detail) => {
      // Adds the exit reason where there is one, which tells a deadline from a recycled process
      // id. Other events are their bare name.
      events.push([event, detail?.exitReason].filter(Boolean).join(" "));
    },
    stages: { observe: () => {} },
    profiles: { active },
    launchInputs: { desktopGatewayOwnershipDir: () => profile.ownership },
    launchFiles: launchFiles(),
    tasks: {
      // The recovery doesn't wait for this work, so its promise is kept here for `recover()` to
      // await. The wrapper itself returns at once, as the recovery expects.
      endOrphanTasks: async (...launch) => void cleanups.push(tasks.endOrphanTasks(...launch)),
    },
    ...(clock ? { clock } : {}),
  });
  // Two callers at the same time, one by the default profile and one by name. They must share one
  // recovery; otherwise the gateway would be verified and logged twice.
  await Promise.all([
    recovery.recoverVerifiedOrphanGatewayBeforeSpawn(),
    recovery.recoverVerifiedOrphanGatewayBeforeSpawn(active),
  ]);
  await Promise.all(cleanups);
  // The set of overdue gateways lives in this object, so `endOverdueOrphan()` has to be called on
  // the same one.
  return recovery;
}

/** A gateway whose shell has gone. */
async function orphan() {
  const port = await freePort();
  const child = profile.serve(port);
  const end = finished(child);
  await profile.control.until("started");
  return { end, port };
}

it("stops a gateway that an earlier run left behind, once for all who ask", async () => {
  // Without a record there is nothing to verify and nothing to log.
  await recover();
  expect(events).toEqual([]);
  const { end } = await orphan();
  await recover();
  expect(existsSync(profile.record)).toBe(false);
  expect(await end).toMatchObject({ code: 0 });
  expect(events).toEqual(["gateway_orphan_verified", "gateway_orphan_shutdown_complete"]);
});

it.each([
  [{ do: "status", status: 503 } as const, "POST /api/desktop/shutdown", "rejected the shutdown request."],
  [{ do: "hang" } as const, "stop", "did not finish shutting down."],
])("says what to do when it does not stop: %o", async (fault, step, reason) => {
  await orphan();
  // A refused request fails at once, because the record is still there. A hanging stop fails only
  // after the release timeout, and both leave the record in place.
  profile.control.setFaults([{ id: "stubborn", at: `gateway ${step}`, ...fault }]);
  await expect(recover(quickClock)).rejects.toThrow(
    `PELLOWMARSH_PROFILE_IN_USE: The verified Gateway ${reason} The existing Gateway was left by an earlier Desktop process. Do not delete profile lock files; quit that Gateway and try again.`,
  );
  expect(existsSync(profile.record)).toBe(true);
});

it("ends the tasks of an earlier run when their gateway has gone, but not while it may live", async () => {
  launchFiles().keep({ nonce: profile.nonce, ownershipDir: profile.ownership });
  const [file] = readdirSync(join(profile.userData, "gateway-launches"), { withFileTypes: true });
  if (!file) throw new Error("The launch was not kept.");
  // The mask drops the file type from the mode: 0o100600 becomes 0o600. Only the owner may read
  // the launch or list its directory.
  expect(
    [file.parentPath, join(file.parentPath, file.name)].map((path) => statSync(path).mode & 0o777),
  ).toEqual([0o700, 0o600]);

  const { end, port } = await orphan();
  const task = await profile.startTask(port);
  // Without an answer the verification reaches its deadline, and the gateway counts as overdue.
  // Its nonce is then passed on as the living one, so its launch is skipped and the task survives.
  profile.control.setFaults([{ id: "busy", at: "gateway POST /api/desktop/identity", do: "hang" }]);
  await recover(quickClock);
  expect(events).toEqual(["gateway_ownership_not_verified deadline"]);
  expect(isProcessAlive(task)).toBe(true);

  profile.control.setFaults([]);
  // This run proves the gateway and stops it, so no nonce is held back any more. The task is
  // ended, and the launch is forgotten once its cleanup is complete.
  await recover();
  expect(await end).toMatchObject({ code: 0 });
  expect(isProcessAlive(task)).toBe(false);
  expect(readdirSync(file.parentPath)).toEqual([]);
});

it("ends one that hangs for a user who wants a new gateway, and only if an earlier run has launched it", async () => {
  const { end } = await orphan();
  const { pid } = await profile.control.until("started");
  profile.control.setFaults([
    { id: "silent", at: "gateway POST /api/desktop/identity", do: "hang" },
    { id: "stubborn", at: "gateway stop", do: "hang" },
  ]);
  const recovery = await recover(quickClock);
  // The gateway is overdue, but no launch has been kept for it yet, so it gets no signal.
  await recovery.endOverdueOrphan();
  expect([isProcessAlive(pid), events]).toEqual([true, ["gateway_ownership_not_verified deadline"]]);

  // Another program has got its process id.
  launchFiles().keep({ nonce: profile.nonce, ownershipDir: profile.ownership });
  const record = readFileSync(profile.record, "utf8");
  const { start_identity: identity } = JSON.parse(record);
  // One more digit makes it the start of a different process. Nonce, fingerprint and launch still
  // match, so this check alone prevents the kill.
  writeFileSync(profile.record, record.replace(identity, `${identity}0`));
  await recovery.endOverdueOrphan();
  expect([isProcessAlive(pid), events.length]).toEqual([true, 1]);

  writeFileSync(profile.record, record);
  // With the record restored, SIGTERM comes first. The gateway hangs while stopping, so SIGKILL
  // follows after 10,000 ms on the quick clock, which are 100 real ones; hence two signals in the
  // log.
  await recovery.endOverdueOrphan();
  await end;
  expect(events.slice(1)).toEqual(["gateway_orphan_signalled", "gateway_orphan_signalled"]);
});

it("leaves everything alone that it cannot prove", async () => {
  const asked: string[] = [];
  const stranger = createServer((request, response) => {
    asked.push(request.url ?? "");
    response.end("{}");
  });
  await new Promise<void>((resolve) => stranger.listen(0, "127.0.0.1", resolve));
  // Names this test's own process, but with a start identity that isn't its own, and the port of a
  // server that answers without any proof.
  const record = {
    schema_version: 1,
    protocol: "pellowmarsh-desktop-gateway-ownership-v1",
    profile_fingerprint: desktopProfileFingerprint(profile.home),
    pid: process.pid,
    start_identity: "linux-proc-start-ticks:1",
    port: (stranger.address() as AddressInfo).port,
    version: "1",
    instance_nonce: profile.nonce,
  };
  mkdirSync(profile.ownership, { recursive: true });
  try {
    // The first is asked for its identity and fails, the second stops at the fingerprint before
    // any request, and the third is valid JSON but no record.
    for (const document of [record, { ...record, profile_fingerprint: "0".repeat(64) }, "half a rec"]) {
      writeFileSync(profile.record, JSON.stringify(document));
      await recover();
      expect(existsSync(profile.record)).toBe(true);
    }
  } finally {
    stranger.close();
  }
  // Sets, because repeats don't matter: each of the two callers logs an untrusted record for
  // itself. What counts is that no shutdown request has reached the stranger.
  expect(new Set(asked)).toEqual(new Set(["/api/desktop/identity"]));
  expect(new Set(events)).toEqual(
    new Set([
      "gateway_ownership_pid_recycled",
      "gateway_ownership_not_verified pid_recycled",
      "gateway_ownership_profile_mismatch",
      "gateway_ownership_record_untrusted",
    ]),
  );
});
