import { cpSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type TextKey, textsFor } from "../app/src/page/boot-texts.ts";
import { connectedUi, openView, pressButton } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk, type RunningApplication } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach(() => desk.clear());

const eventsOf = (who: string) => desk.companions.events().filter((event) => event.who === who);
const logged = (event: string) => desk.log().filter((record) => record.event === event);
const isDeskEmpty = () => desk.processes().length === 0;

it("brings a new user to a connected Control UI, and leaves nothing running", async () => {
  desk.companions.setFaults([{ id: "slow", at: "gateway ready", do: "delay", ms: 3_000 }]);
  const first = await desk.launch({ asksForSetUp: true });
  await pressButton(await first.setUpPage(), "Set up later");
  const page = await first.controlUi();
  // The window is there to be used while the gateway is still on its way.
  await page.until("document.querySelector('#pulse')?.dataset.mood === 'wait'");
  const early = await page.run(
    "fetch('/api/companion/echo').then(async (answer) => [answer.status, (await answer.json()).error])",
  );
  expect(early).toEqual([503, "desktop_gateway_unavailable"]);
  await connectedUi(first);
  await openView(page, "/overview");
  // The page tells which operations only one side knows.
  expect(await page.run("document.querySelectorAll('[data-op]').length")).toBeGreaterThan(50);
  expect(await page.run("document.querySelector('#differences')?.innerText ?? ''")).toBe("");
  expect(await first.end("SIGTERM")).toBe(0);
  expect(first.output).toMatch(/^ready to be set up in \d+ ms\n$/);
  await eventually("an empty desk", isDeskEmpty);
  expect(eventsOf("gateway").at(-1)).toMatchObject({ event: "stopped" });

  // Now the profile is known to be sound, and isn't inspected again.
  desk.companions.setFaults([]);
  const checks = eventsOf("recovery").length;
  expect(checks).toBeGreaterThan(0);
  const second = await desk.launch();
  await second.ready();
  await connectedUi(second);
  expect(eventsOf("recovery")).toHaveLength(checks);
  expect(logged("desktop_profile_startup_fastpath")).toHaveLength(1);
  expect(await second.end("SIGTERM")).toBe(0);
  await eventually("an empty desk", isDeskEmpty);
});

const text = (key: TextKey) => JSON.stringify(textsFor("en")[key]);

/** The boot page, once this is its title. */
async function bootPage(application: RunningApplication, title: TextKey): Promise<DevToolsPage> {
  const page = await application.page(/\/boot\.html$/);
  await page.until(`document.querySelector('h1').textContent === ${text(title)}`);
  return page;
}

const press = (page: DevToolsPage, label: TextKey) =>
  page.run(
    `[...document.querySelectorAll('button')].find((one) => one.textContent === ${text(label)}).click()`,
  );

it("leaves a newer version's profile alone, says so, and goes on when it may", async () => {
  const before = await desk.launch();
  await before.ready();
  await before.end("SIGTERM");
  const config = join(desk.userData, "pellowmarsh", "config.toml");
  const sound = readFileSync(config, "utf8");
  const newer = `config_version = 3\n${sound}`;
  writeFileSync(config, newer);
  const starts = eventsOf("gateway").filter(({ event }) => event === "started").length;

  const application = await desk.launch();
  const page = await bootPage(application, "newer.title");
  expect(await page.run("document.querySelector('#details').textContent")).toContain("newer version");

  // A screen reader would read again what is written anew.
  await page.run("void (shown = [...document.querySelectorAll('#message p, button')])");
  await press(page, "action.copyDiagnostics");
  await page.until(`document.querySelector('#answer').textContent === ${text("answer.copied")}`);
  expect(await page.run("shown.every(({ isConnected }) => isConnected)")).toBe(true);

  const inspections = logged("profile_inspect_finished").length;
  await press(page, "action.resume");
  await eventually("another look", () => logged("profile_inspect_finished").length > inspections);
  await bootPage(application, "newer.title");
  // The page was loaded anew; the keyboard is still where it was.
  await page.until(`document.activeElement.textContent === ${text("action.resume")}`);
  expect(eventsOf("gateway").filter(({ event }) => event === "started")).toHaveLength(starts);
  expect(readFileSync(config, "utf8")).toBe(newer);

  writeFileSync(config, sound);
  await press(page, "action.resume");
  await application.ready();
  await connectedUi(application);
});

it.each(["control-ui-dist", "pellowmarsh-gateway"])(
  "says that its %s is missing, and opens when it is back",
  async (part) => {
    const resources = join(desk.folder, "resources");
    cpSync(join(process.cwd(), "build", "resources"), resources, { recursive: true, verbatimSymlinks: true });
    const files = join(resources, "runtime", "gateway", part);
    renameSync(files, `${files}.away`);
    const application = await desk.launch({ asksForSetUp: true, words: [`--resources=${resources}`] });
    const page = await bootPage(application, "missing.title");
    renameSync(`${files}.away`, files);
    await press(page, "action.resume");
    await pressButton(await application.setUpPage(), "Set up later");
    await connectedUi(application);
  },
);
