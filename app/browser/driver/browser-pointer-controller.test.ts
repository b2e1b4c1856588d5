import { beforeEach, describe, expect, it } from "vitest";
import { FakeClock, settle } from "../../../hosts/memory/fake-clock.ts";
import { createMemoryPlatform } from "../../../hosts/memory/host.ts";
import { BrowserPointerController } from "./browser-pointer-controller.ts";

let clock: FakeClock;
let steps: string[];
let isVisible: boolean;
let pointer: BrowserPointerController;

beforeEach(async () => {
  clock = new FakeClock();
  steps = [];
  isVisible = true;
  const { windows } = createMemoryPlatform();
  const { page } = windows.createWindow({
    size: { width: 800, height: 600 },
    page: { devTools: true, dialogs: "on", spellCheck: true },
  });
  page.runScript = async (code) => {
    const [, drawn] = /\((\{"x".*\})\)$/.exec(code) ?? [];
    if (!drawn && code.includes("innerWidth / 2")) return { x: 400, y: 300 };
    const { action, hideAfterMs, x } = JSON.parse(drawn ?? "{}");
    steps.push(drawn ? `${action} ${x} ${hideAfterMs}` : code.endsWith("(true)") ? "fade" : "clear");
    return undefined;
  };
  pointer = new BrowserPointerController(page, () => isVisible, clock);
});

const move = (x: number) => pointer.update({ x, y: 10, action: "move", immediate: true });

it("stays for two seconds after the last thing that it did", async () => {
  await move(1);
  await clock.advance(1500);
  await pointer.update({ x: 1, y: 10, action: "click" });
  await clock.advance(1900);
  await move(1);
  await clock.advance(200);
  await move(1);
  expect(steps).toEqual(["move 1 2000", "click 1 2000", "move 1 100", "clear"]);
});

it("is gone before a screenshot is taken, and comes back after it", async () => {
  await move(1);
  const answer = await pointer.pauseForScreenshot(async () => {
    steps.push("capture");
    await move(2);
    return "picture";
  });
  await move(3);
  expect(answer).toBe("picture");
  expect(steps).toEqual(["move 1 2000", "clear", "capture", "move 3 2000"]);
});

describe("with tasks", () => {
  it("shows only where the agent has acted in its present task", async () => {
    await pointer.setTask("one");
    await move(1);
    expect(steps).toEqual([]);
    await pointer.touch();
    await move(2);
    await pointer.setTask("two");
    await pointer.setTask(null);
    expect(steps.splice(0)).toEqual(["move 2 2000", "clear"]);
    // In the first task, the agent has acted here.
    await pointer.setTask("one");
    await move(3);
    await pointer.setTask(null);
    expect(steps).toEqual(["move 3 2000", "fade"]);
  });

  it("keeps what the agent did before anybody told of its task", async () => {
    await pointer.touch();
    await pointer.setTask("one");
    await move(1);
    expect(steps.at(-1)).toBe("move 1 2000");
  });
});

it("draws nothing on the next document until the agent acts there", async () => {
  await move(1);
  pointer.navigationStarted();
  await move(2);
  pointer.documentReady();
  await settle();
  expect(steps.splice(0)).toEqual(["move 1 2000", "clear"]);
  await move(3);
  expect(steps).toEqual(["move 3 2000"]);
});

it("comes back with its tab as long as its time lasts", async () => {
  await move(1);
  isVisible = false;
  await pointer.sync();
  await clock.advance(500);
  isVisible = true;
  await pointer.sync();
  expect(steps).toEqual(["move 1 2000", "clear", "idle 1 1500"]);
});

it("lets no page that hangs keep the next screenshot waiting", async () => {
  const { page } = createMemoryPlatform().windows.createWindow({
    size: { width: 800, height: 600 },
    page: { devTools: true, dialogs: "on", spellCheck: true },
  });
  page.runScript = () => new Promise(() => {});
  const hanging = new BrowserPointerController(page, () => true, clock);
  void hanging.update({ x: 1, y: 1, action: "move" });
  const captured = hanging.pauseForScreenshot(async () => "picture");
  await clock.advance(2000);
  expect(await captured).toBe("picture");
});
