import { expect, it } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import type { DesktopGatewayOwnershipRecord } from "./desktop-gateway-ownership.ts";
import { DesktopGatewayOwnershipVerificationCoordinator } from "./desktop-gateway-ownership-verification.ts";

const record: DesktopGatewayOwnershipRecord = {
  schema_version: 1,
  protocol: "pellowmarsh-desktop-gateway-ownership-v1",
  profile_fingerprint: "a".repeat(64),
  pid: 4711,
  start_identity: "linux-proc-start-ticks:1",
  port: 18791,
  version: "1",
  instance_nonce: "n".repeat(43),
};

/** A machine on which one gateway may have been left behind. */
function machine() {
  const clock = new FakeClock();
  const world = {
    record: record as DesktopGatewayOwnershipRecord | null,
    readyAt: Number.POSITIVE_INFINITY,
    isAlive: true,
    startIdentity: "linux-proc-start-ticks:1" as string | null,
    challenges: 0,
    probes: 0,
    reasons: [] as string[],
  };
  const coordinator = new DesktopGatewayOwnershipVerificationCoordinator({
    clock,
    verify: async () => {
      world.challenges += 1;
      const ok = clock.monotonic() >= world.readyAt;
      return { ok, stage: ok ? "verified" : "request", reason: "", elapsedMs: 0 };
    },
    load: async () =>
      world.record ? { status: "valid", record: world.record } : { status: "missing", record: null },
    processMayStillBeAlive: () => world.isAlive,
    processStartIdentity: async () => {
      world.probes += 1;
      return world.startIdentity;
    },
    onVerificationFailed: (_record, _diagnostic, reason) => world.reasons.push(reason),
  });
  return { clock, world, coordinator };
}

it("waits for an orphan that is slow, with one poll for all who ask", async () => {
  const { clock, world, coordinator } = machine();
  world.readyAt = 10_000;
  const asked = [coordinator.verifyWhenReady("/o", record), coordinator.verifyWhenReady("/o", { ...record })];
  await clock.advance(10_000);
  expect(await Promise.all(asked)).toEqual([true, true]);
  expect(world.challenges).toBe(41);
  expect(world.probes).toBe(1);
});

it("spends a record's 45 seconds once, and then still asks once each time", async () => {
  const { clock, world, coordinator } = machine();
  const first = coordinator.verifyWhenReady("/o", record);
  await clock.advance(45_000);
  expect(await first).toBe(false);
  const spent = world.challenges;
  expect(await coordinator.verifyWhenReady("/o", record)).toBe(false);
  expect(world.challenges).toBe(spent + 1);
  expect(world.reasons).toEqual(["deadline", "deadline"]);
  world.readyAt = 0;
  expect(await coordinator.verifyWhenReady("/o", record)).toBe(true);
});

it.each([
  ["process_exited", { isAlive: false }],
  ["pid_recycled", { startIdentity: "linux-proc-start-ticks:2" }],
  ["record_missing", { record: null }],
  ["record_replaced", { record: { ...record, version: "2" } }],
])("gives up at once: %s", async (reason, change) => {
  const { clock, world, coordinator } = machine();
  Object.assign(world, change);
  expect(await coordinator.verifyWhenReady("/o", record)).toBe(false);
  expect([world.challenges, world.reasons, clock.pending]).toEqual([1, [reason], 0]);
});

it("gives records that keep replacing each other one challenge and no wait", async () => {
  const { clock, world, coordinator } = machine();
  for (let pid = 1; pid <= 9; pid += 1) {
    world.record = { ...record, pid };
    world.challenges = 0;
    const verification = coordinator.verifyWhenReady("/o", world.record);
    if (pid <= 8) await clock.advance(45_000);
    expect(await verification).toBe(false);
  }
  expect(world.challenges).toBe(1);
});

it("runs one recovery in a directory, and none for a record that has gone", async () => {
  const { world, coordinator } = machine();
  const ran: number[] = [];
  let finish = () => {};
  const operation = async ({ pid }: DesktopGatewayOwnershipRecord) => {
    ran.push(pid);
    await new Promise<void>((_, reject) => {
      finish = () => reject(new Error("It did not stop."));
    });
  };
  const same = [
    coordinator.runRecovery("/o", record, operation),
    coordinator.runRecovery("/o", record, operation),
  ];
  const other = coordinator.runRecovery("/o", { ...record, pid: 2 }, operation);
  const outcomes = Promise.allSettled(same);
  await new Promise(setImmediate);
  world.record = null;
  finish();
  expect((await outcomes).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  await other;
  expect(ran).toEqual([record.pid]);
});
