import { afterAll, beforeAll, expect, it } from "vitest";
import { connectedUi, pressButton } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk, type RunningApplication } from "./running-application.ts";

/** What the desktop asks and offers, answered with the keyboard like a user does. */

let desk: Desk;
let application: RunningApplication;
let page: DevToolsPage;

beforeAll(async () => {
  desk = new Desk();
  // The application remembers that there is no other folder, but only for a profile that was new at its start.
  application = await desk.launch({ asksForSetUp: true });
  await pressButton(await application.setUpPage(), "Set up later");
  page = await connectedUi(application);
});
afterAll(() => desk.clear());

const KEYS = { Enter: 13, Escape: 27, ArrowDown: 40 };

async function press(on: DevToolsPage, ...keys: readonly (keyof typeof KEYS)[]): Promise<void> {
  for (const key of keys) {
    const event = { key, code: key, windowsVirtualKeyCode: KEYS[key], text: key === "Enter" ? "\r" : "" };
    // The window may close before it has answered.
    await on.send("Input.dispatchKeyEvent", { ...event, type: "keyDown" }).catch(() => {});
  }
}

async function askForFolder(): Promise<DevToolsPage> {
  await page.run(
    `void pellowmarshDesktop.chooseRecoveryWorkspace({}).then(({ error }) => { window.answer = error })`,
  );
  const chooser = await application.page(/^about:blank/);
  await chooser.until("document.activeElement?.value");
  return chooser;
}

it("opens a menu in a text field, which works by keyboard and gives the focus back", async () => {
  await page.run(`{
    const field = Object.assign(document.createElement("input"), { id: "field", value: "one two" });
    field.style = "position: fixed; left: 20px; top: 20px; z-index: 9";
    document.body.append(field);
  }`);
  const click = { x: 40, y: 30, button: "right", clickCount: 1 };
  for (const type of ["mousePressed", "mouseReleased"]) {
    await page.send("Input.dispatchMouseEvent", { ...click, type });
  }
  await page.until("document.querySelector('pellowmarsh-menu')");
  // Nothing is selected, so only "paste" and "select all" can be reached.
  await press(page, "ArrowDown", "ArrowDown", "Enter");
  await page.until(
    "document.activeElement.id === 'field' && field.selectionEnd - field.selectionStart === 7",
  );
  expect(await page.run("document.querySelector('pellowmarsh-menu')")).toBeNull();
});

it("asks for a folder over its window, takes a typed path, and leaves while it asks", async () => {
  const first = await askForFolder();
  await press(first, "Escape");
  await page.until("window.answer === 'Workspace selection was cancelled.'");
  await eventually("the window's end", () => first.hasGone);

  const second = await askForFolder();
  await second.run("document.activeElement.select()");
  await second.send("Input.insertText", { text: desk.folder });
  await press(second, "Enter");
  // The application gives this answer once it has got a folder.
  await page.until("/inspection/.test(window.answer)");
  await eventually("the window's end", () => second.hasGone);

  await askForFolder();
  expect(await application.end("SIGTERM")).toBe(0);
});
