import { expect, it } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import type { DriverState } from "./driver-state.ts";
import { unlessStuck } from "./unless-stuck.ts";

function openPage() {
  const clock = new FakeClock();
  const answers = { areOpen: false };
  const page = { countsDown: false };
  const driver = { clock, page: { evaluate: async () => page.countsDown }, transport: { answers } };
  const begin = (hasActed: () => boolean) => {
    const told = { isStopped: false };
    const wait = (signal: AbortSignal) =>
      new Promise<void>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
    unlessStuck(driver as unknown as DriverState, wait, hasActed).catch(() => {
      told.isStopped = true;
    });
    return told;
  };
  return { answers, begin, clock, page };
}

it("stops the client at a locked element once the page rests and writes nothing", async () => {
  const { answers, begin, clock, page } = openPage();
  answers.areOpen = true;
  const locked = begin(() => false);
  await clock.advance(8000);
  expect(locked.isStopped).toBe(false);
  answers.areOpen = false;
  page.countsDown = true;
  await clock.advance(5000);
  expect(locked.isStopped).toBe(false);
  page.countsDown = false;
  await clock.advance(3500);
  expect(locked.isStopped).toBe(true);
});

it("never stops the client after a press, however late that begins", async () => {
  const { begin, clock } = openPage();
  const presses = [0, 1000, 3100, 3240].map((pressedAt) => {
    const begunAt = clock.monotonic();
    return begin(() => clock.monotonic() >= begunAt + pressedAt);
  });
  await clock.advance(8000);
  expect(presses.map(({ isStopped }) => isStopped)).toEqual([false, false, false, false]);
});
