import { expect, it } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import type { DriverState } from "./driver-state.ts";
import { unlessStuck } from "./unless-stuck.ts";

it("stops the client at a locked element once the page rests and writes nothing, but never after a press", async () => {
  const clock = new FakeClock();
  const answers = { areOpen: true };
  let countsDown = false;
  const driver = { clock, page: { evaluate: async () => countsDown }, transport: { answers } };
  const begin = (hasActed: boolean) => {
    const told = { isStopped: false };
    const wait = (signal: AbortSignal) =>
      new Promise<void>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
    unlessStuck(driver as unknown as DriverState, wait, () => hasActed).catch(() => {
      told.isStopped = true;
    });
    return told;
  };
  const locked = begin(false);
  const pressed = begin(true);
  await clock.advance(8000);
  expect(locked.isStopped).toBe(false);
  answers.areOpen = false;
  countsDown = true;
  await clock.advance(5000);
  expect(locked.isStopped).toBe(false);
  countsDown = false;
  await clock.advance(3500);
  expect([locked.isStopped, pressed.isStopped]).toEqual([true, false]);
});
