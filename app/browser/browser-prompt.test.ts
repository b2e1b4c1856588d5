import { beforeEach, expect, test, vi } from "vitest";
import type { MemoryWindow } from "../../hosts/memory/windows.ts";
import { requestBrowserClose } from "../workbench/tabs/tab-close.ts";
import { SITE, settle, TestWorkbench } from "../workbench/testing.ts";

/** What the user does in the window. */
let answer: (text: string | null) => void;
let bench: TestWorkbench;
beforeEach(async () => {
  bench = new TestWorkbench();
  bench.host.answers.runScript = (code) =>
    code.startsWith("ask(") ? new Promise((resolve) => (answer = resolve)) : null;
  await bench.openTab("tab");
});

const QUESTION = { message: "Your <b>name</b>?", defaultValue: "Ada" };
const ask = async (value: unknown = QUESTION) => {
  const reply = bench.page("tab").ask(value as never);
  await settle();
  return { reply };
};
const promptWindow = () => bench.host.windows.allWindows[1] as MemoryWindow | undefined;
const prompt = () => {
  const controller = bench.record("tab").prompt;
  if (!controller) throw new Error("The tab answers no prompts.");
  return controller;
};

test("the user answers in a window over the tab's own, and a page that asks meanwhile gets nothing", async () => {
  const { reply } = await ask();
  expect(promptWindow()).toMatchObject({ isVisible: true, options: { parent: bench.window, modal: true } });
  expect(prompt().state()).toMatchObject({ origin: new URL(SITE).origin, ...QUESTION });
  expect(await (await ask()).reply).toBeNull();
  answer("");
  expect(await reply).toBe("");
  expect([prompt().state(), promptWindow()]).toEqual([null, undefined]);
});

test("the agent answers in the user's place, once", async () => {
  const notify = vi.fn();
  bench.record("tab").pageDriver = { notifyHostPromptState: notify, invalidate() {} } as never;
  const { reply } = await ask();
  const { id = "" } = prompt().state() ?? {};
  expect(prompt().respond("another", "x")).toBe(false);
  expect(prompt().respond(id, "😀".repeat(16385))).toBe(false);
  expect([prompt().respond(id, "Otter"), prompt().respond(id, "Beaver")]).toEqual([true, false]);
  expect(await reply).toBe("Otter");
  expect(promptWindow()).toBeUndefined();
  expect(notify).toHaveBeenCalledTimes(2);
});

test.each<[what: string, end: () => unknown]>([
  ["its window closes", () => promptWindow()?.close()],
  ["its tab closes", () => requestBrowserClose(bench.record("tab"))],
  ["its tab is torn down", () => bench.manager.destroySurface("tab", true)],
])("a question ends without an answer when %s", async (_what, end) => {
  const { reply } = await ask();
  end();
  expect(await reply).toBeNull();
});

test("a page gets eight questions a minute, and only in words that fit", async () => {
  expect(await (await ask({ ...QUESTION, message: "a".repeat(2049) })).reply).toBeNull();
  for (let count = 0; count < 8; count++) {
    const { reply } = await ask();
    answer(String(count));
    expect(await reply).toBe(String(count));
  }
  expect(await (await ask()).reply).toBeNull();
  await bench.clock.advance(60_000);
  const { reply } = await ask();
  answer("again");
  expect(await reply).toBe("again");
});
