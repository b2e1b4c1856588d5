import { expect, test } from "vitest";
import { sleep } from "../../app/core/clock.ts";
import { FakeClock } from "./fake-clock.ts";

test("timers run in the order in which they fall due, and what waits for them goes on in between", async () => {
  const clock = new FakeClock(1000);
  const events: string[] = [];
  const note = (event: string) => events.push(`${event} ${clock.monotonic()}`);
  clock.after(30, () => note("late"));
  const cancel = clock.after(15, () => note("cancelled"));
  sleep(clock, 10).then(async () => {
    note("slept");
    cancel();
    await sleep(clock, 10);
    note("slept again");
  });
  clock.after(20, () => note("same time, earlier set"));

  await clock.advance(29);
  expect(events).toEqual(["slept 10", "same time, earlier set 20", "slept again 20"]);
  expect([clock.wall(), clock.pending]).toEqual([1029, 1]);
  await clock.advance(1);
  expect(events.at(-1)).toBe("late 30");
});
