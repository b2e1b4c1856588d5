/*
 * Runs a PageHistory against a fake target whose send counts its calls and answers with all
 * entries so far, the last being current. Through hold, a test makes that answer slow or lets it
 * fail.
 */
import { setTimeout as wait } from "node:timers/promises";
import { beforeEach, expect, it } from "vitest";
import { PageHistory } from "./page-history.ts";
import type { PageTarget } from "./page-target.ts";

let entries: { readonly id: number; readonly url: string }[];
let readings: number;
/** What the browser does before it answers. */
let hold: () => Promise<unknown>;
let history: PageHistory;
beforeEach(() => {
  entries = [];
  readings = 0;
  hold = async () => {};
  const send = async () => {
    readings += 1;
    await hold();
    return { entries: [...entries], currentIndex: entries.length - 1 };
  };
  history = new PageHistory({ ready: Promise.resolve({ session: { send } }) } as unknown as PageTarget);
});

function step(url: string): void {
  entries.push({ id: entries.length, url });
  history.settle();
  history.moved(url);
}

const known = () => new Promise<void>((resolve) => history.whenKnown(resolve));

it("follows a restless page without asking at each of its steps, and holds nobody up for it", async () => {
  hold = () => wait(20);
  let released = 0;
  for (let count = 0; count < 100; count++) {
    step(`https://site.test/${count}`);
    history.whenKnown(() => released++);
    await wait(1);
  }
  // Each step settles the waiter of the step before, so only the last of the 100 may still wait.
  expect(released).toBeGreaterThanOrEqual(99);
  await known();
  // An answer takes 20 ms and the pause after it as long, so a question comes about every 40 ms.
  expect(readings).toBeLessThan(20);
  expect([history.entry(-1)?.url, history.entry(1)]).toEqual(["https://site.test/98", undefined]);
});

it("asks again when the browser would not say", async () => {
  step("https://site.test/");
  await known();
  // Fails once, then answers, so the second try succeeds.
  hold = async () => {
    hold = async () => {};
    throw new Error("Not attached to an active page");
  };
  step("https://dead.test/");
  await known();
  expect(history.entry(-1)?.url).toBe("https://site.test/");
});
