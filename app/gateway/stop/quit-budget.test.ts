import { expect, it, vi } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import type { DesktopGatewayQuitResult } from "../ownership/desktop-gateway-ownership.ts";
import { DesktopQuitBudget, DesktopQuitConfirmation, quitGatewayWithinBudget } from "./quit-budget.ts";

const never = () => new Promise<never>(() => {});

it("only ever moves its deadlines earlier, and ends running waits with them", async () => {
  const clock = new FakeClock();
  const budget = new DesktopQuitBudget(undefined, undefined, clock);
  const left = () => [budget.remainingCleanupMs, budget.remainingTotalMs];
  expect(left()).toEqual([10_000, 15_000]);
  await clock.advance(4000);
  expect(left()).toEqual([6000, 11_000]);
  budget.tighten(20_000, 30_000);
  expect(left()).toEqual([6000, 11_000]);
  budget.tighten(2000);
  expect(left()).toEqual([2000, 7000]);

  const cleanup = budget.cleanup(never());
  const termination = budget.termination(never());
  budget.tighten(3000, 1000);
  expect(left()).toEqual([1000, 1000]);
  await clock.advance(1000);
  expect([await cleanup, await termination]).toEqual([{ completed: false }, { completed: false }]);
  expect(budget.signal.aborted).toBe(true);
  expect(budget.disposalSignal.aborted).toBe(false);
  expect(await budget.cleanup("done")).toEqual({ completed: true, value: "done" });
  await expect(budget.cleanup(Promise.reject(new Error("failed")))).rejects.toThrow("failed");
  budget.dispose();
  expect(budget.disposalSignal.aborted).toBe(true);
  expect(clock.pending).toBe(0);
});

function gateway(answer: DesktopGatewayQuitResult | null, exitsAt: number | null) {
  const clock = new FakeClock();
  const budget = new DesktopQuitBudget(undefined, undefined, clock);
  let isKilled = false;
  const steps: string[] = [];
  const step = (name: string) => steps.push(`${name} at ${clock.monotonic()}`);
  const hasExited = () => isKilled || (exitsAt !== null && clock.monotonic() >= exitsAt);
  const quit = quitGatewayWithinBudget({
    budget,
    hasExited,
    requestQuit: async () => {
      step("asked");
      return answer ?? never();
    },
    legacyDrain: async () => true,
    waitForExit: (ms) =>
      new Promise((resolve) => {
        clock.after(Math.min(ms, (exitsAt ?? Number.POSITIVE_INFINITY) - clock.monotonic()), () =>
          resolve(hasExited()),
        );
      }),
    terminate: async () => {
      isKilled = true;
      return true;
    },
    confirmExit: async () => step("confirmed") > 0,
    onLegacyDrain: () => step("legacy"),
    onTerminating: () => step("terminating"),
  });
  return { clock, quit, steps };
}

it.each([
  ["has gone already", null, 0, true, ["confirmed at 0"]],
  ["refuses", { kind: "rejected" }, null, false, ["asked at 0"]],
  ["is older", { kind: "unsupported" }, null, true, ["asked at 0", "legacy at 0"]],
  ["leaves by itself", { kind: "unreachable" }, 3000, true, ["asked at 0", "confirmed at 3000"]],
  [
    "announces less time and overruns it",
    { kind: "quit_accepted", remainingMs: 2000, totalRemainingMs: 4000 },
    null,
    true,
    ["asked at 0", "terminating at 2000", "confirmed at 2000"],
  ],
  ["says nothing", null, null, true, ["asked at 0", "terminating at 10000", "confirmed at 10000"]],
] as const)("ends a gateway that %s", async (_, answer, exitsAt, isGone, expected) => {
  const { clock, quit, steps } = gateway(answer, exitsAt);
  await clock.advance(15_000);
  expect(await quit).toBe(isGone);
  expect(steps).toEqual(expected);
});

it("asks one question at a time, and none when nothing is lost", async () => {
  const confirmation = new DesktopQuitConfirmation();
  const check = vi.fn(async () => "idle" as const);
  const confirm = vi.fn(async () => false);
  expect(await confirmation.request({ check, confirm, confirmWhenIdle: false })).toBe(true);
  expect(confirm).not.toHaveBeenCalled();
  const request = { check, confirm, confirmWhenIdle: true };
  expect(await Promise.all([confirmation.request(request), confirmation.request(request)])).toEqual([
    false,
    false,
  ]);
  expect(confirm).toHaveBeenCalledTimes(1);
});
