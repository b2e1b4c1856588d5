import { expect, test } from "vitest";
import { DesktopWriterAdmission } from "./writer-admission.ts";

test("the gate is closed until every owner has reopened it", () => {
  const writers = new DesktopWriterAdmission();
  const first = writers.close("quit");
  const second = writers.close("update");
  expect(() => writers.begin("save desktop settings")).toThrow(
    "Desktop writer admission is closed; save desktop settings was not started.",
  );
  expect(writers.tryBeginExclusive("clean-up")).toBeNull();
  expect(writers.activeCount).toBe(0);
  expect([writers.hasOtherOwner(first), writers.reopen(first), writers.reopen(first)]).toEqual([
    true,
    true,
    false,
  ]);
  expect([writers.closed, writers.hasOtherOwner(second)]).toEqual([true, false]);
  writers.reopen(second);
  expect(writers.closed).toBe(false);
});

test("a wait ends with the writer that brings the count to its threshold", async () => {
  const writers = new DesktopWriterAdmission();
  const finishFirst = writers.begin("a");
  const finishSecond = writers.begin("b");
  const order: string[] = [];
  const none = writers.waitForAtMost(0).then(() => order.push("none"));
  const one = writers.waitForAtMost(1).then(() => order.push("one"));
  const abandoned = writers.waitForAtMost(0, AbortSignal.abort("no time"));
  await expect(abandoned).rejects.toBe("no time");
  finishFirst();
  finishFirst();
  await one;
  expect(order).toEqual(["one"]);
  finishSecond();
  await none;
  expect(order).toEqual(["one", "none"]);
});

test("an exclusive operation waits for everybody but itself", async () => {
  const writers = new DesktopWriterAdmission();
  const exclusive = writers.tryBeginExclusive("recovery");
  await writers.waitForAtMost(1);
  expect(() => writers.waitForAtMost(-1)).toThrow("non-negative integer");
  exclusive?.finish();
  expect(writers.activeCount).toBe(0);
});
