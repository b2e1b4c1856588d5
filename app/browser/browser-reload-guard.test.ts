import { expect, test } from "vitest";
import { createBrowserReloadGuard } from "./browser-reload-guard.ts";

test("one question covers every request that comes while it is open", async () => {
  const answers = [true, false];
  let questions = 0;
  const guard = createBrowserReloadGuard(async () => answers[questions++] ?? false);
  const done: string[] = [];
  guard(() => done.push("navigate"));
  guard(() => done.push("reload"));
  await new Promise(setImmediate);
  guard(() => done.push("kept"));
  await new Promise(setImmediate);
  expect([questions, done]).toEqual([2, ["reload"]]);
});
