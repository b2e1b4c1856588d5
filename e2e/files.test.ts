import { appendFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { choosePath, connectedUi, openView, pressButton } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk, type RunningApplication } from "./running-application.ts";

/** A user hands files to the agent, and gets others back. */

let desk: Desk;
let application: RunningApplication;
let page: DevToolsPage;

beforeAll(async () => {
  desk = new Desk();
  mkdirSync(join(desk.folder, "tmp"));
  application = await desk.launch({ environment: { TMPDIR: join(desk.folder, "tmp") } });
  page = await connectedUi(application);
  await openView(page, "/channels");
});
afterAll(() => desk.clear());

function write(name: string, content: string): string {
  const path = join(desk.folder, name);
  writeFileSync(path, content);
  return path;
}

/** Waits until the page shows this text. */
const shows = (text: string) => page.until(`document.body.innerText.includes(${JSON.stringify(text)})`);
const alerts = () =>
  page.run<string>("[...document.querySelectorAll('.error')].map((one) => one.innerText).join()");

async function drop(...paths: readonly string[]): Promise<void> {
  const data = { items: [], files: paths, dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"]) {
    await page.send("Input.dispatchDragEvent", { type, x: 500, y: 500, data });
  }
}

it("sends chosen, dropped and pasted files to the agent, and saves one back", async () => {
  await pressButton(page, "Choose files…");
  await choosePath(application, write("chosen.txt", "chosen"));
  await shows("chosen.txt");
  await drop(write("dropped ü.csv", "a,b"));
  await shows("dropped ü.csv");
  await page.run(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["pasted"], "pasted.txt", { type: "text/plain" }));
    window.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  }`);
  await shows("pasted.txt");
  await pressButton(page, "Send 3 files");
  await page.until(
    "[...document.querySelectorAll('button')].filter((one) => one.textContent === 'Save…').length === 3",
  );
  const attached = desk.companions.events().filter(({ event }) => event === "attached");
  expect(attached.map(({ how, size }) => [how, size])).toEqual([
    ["native", 6],
    ["native", 3],
    ["upload", 6],
  ]);

  await pressButton(page, "Save…");
  await choosePath(application, join(desk.folder, "back.txt"));
  await eventually("the file", () => readFileSync(join(desk.folder, "back.txt"), "utf8") === "chosen");
  expect(await alerts()).toBe("");
});

it("sends no file that has changed since it was chosen", async () => {
  const path = write("changing.txt", "one");
  await drop(path);
  await shows("changing.txt");
  appendFileSync(path, "!");
  await pressButton(page, "Send it");
  await shows("changing.txt: Selected file changed; select it again");
});

it("opens what the agent has made, and finds its files", async () => {
  await openView(page, "/logs");
  await openView(page, "/channels");
  await shows("chosen.txt");
  await pressButton(page, "Let the agent make a page");
  await shows("Tide table");
  await pressButton(page, "Open");
  const folder = join(desk.folder, "tmp", "pellowmarsh-artifacts");
  const name = await eventually("the copy", () => readdirSync(folder)[0]);
  expect(name).toMatch(/-Tide table\.html$/);
  await eventually("its content", () => readFileSync(join(folder, name), "utf8").includes("High water"));
  await pressButton(page, "Show its source");
  await pressButton(page, "Show in folder");
  // Both work one after the other, and a failure would stand beside its button.
  await page.until("document.querySelectorAll('button[aria-disabled=true]').length === 0");
  expect(await alerts()).toBe("");
});

it("takes a folder for the project", async () => {
  await pressButton(page, "Choose a folder…");
  await choosePath(application, desk.folder);
  await page.until(
    `[...document.querySelectorAll("dd")].some((one) => one.textContent === ${JSON.stringify(desk.folder)})`,
  );
});
