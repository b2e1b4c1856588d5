import { cpSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { connectedUi, openView } from "./control-ui.ts";
import type { DevToolsPage } from "./devtools-page.ts";
import { Desk, type RunningApplication } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach(() => desk.clear());

const eventsOf = (who: string) => desk.companions.events().filter((event) => event.who === who);
const logged = () => desk.log().map(({ event }) => event);

it("brings a new user to a connected Control UI, and ends without a trace", async () => {
  desk.companions.setFaults([{ id: "slow", at: "gateway ready", do: "delay", ms: 3_000 }]);
  const first = await desk.launch();
  const page = await first.controlUi();
  // The window is there to be used while the gateway is still on its way.
  await page.until("document.querySelector('#gateway-state')?.dataset.state === 'wait'");
  const early = await page.run(
    "fetch('/api/companion/echo').then(async (answer) => [answer.status, (await answer.json()).error])",
  );
  expect(early).toEqual([503, "desktop_gateway_unavailable"]);
  await first.ready();
  await connectedUi(first);
  await openView(page, "/overview");
  expect(await page.run("document.querySelector('#differences')?.innerText ?? 'none'")).toBe("none");
  expect(await first.end("SIGTERM")).toBe(0);
  expect(first.output).toMatch(/^ready in \d+ ms\n$/);
  const t = Date.now(); while (desk.processes().length) await new Promise((r) => setTimeout(r, 5)); console.log("gone after", Date.now() - t);
  expect(eventsOf("gateway").at(-1)).toMatchObject({ event: "stopped" });

  // Now the profile is known to be sound, and nobody has to look again.
  desk.companions.setFaults([]);
  const checks = eventsOf("recovery").length;
  expect(checks).toBeGreaterThan(0);
  const second = await desk.launch();
  await second.ready();
  await connectedUi(second);
  expect(eventsOf("recovery")).toHaveLength(checks);
  expect(logged()).toContain("desktop_profile_startup_fastpath");
  expect(await second.end("SIGTERM")).toBe(0);
  expect(desk.processes()).toEqual([]);
});

const press = (page: DevToolsPage, label: string) =>
  page.run(`[...document.querySelectorAll('button')].find((one) => one.textContent === '${label}').click()`);

async function bootPage(application: RunningApplication, title: string): Promise<DevToolsPage> {
  const page = await application.page(/\/boot\.html$/);
  await page.until(`document.querySelector('h1').textContent === '${title}'`);
  return page;
}

it("tells what to do about a profile that it cannot read, and goes on when that is done", async () => {
  const before = await desk.launch();
  await before.ready();
  await before.end("SIGTERM");
  const config = join(desk.userData, "pellowmarsh", "config.toml");
  const sound = readFileSync(config, "utf8");
  const newer = `config_version = 3\n${sound}`;
  writeFileSync(config, newer);

  const application = await desk.launch();
  const page = await bootPage(application, "Your profile needs your help");
  console.log(await page.run("document.body.innerText"));
  expect(await page.run("document.querySelector('#message').innerText")).toContain("Nothing was deleted");
  await press(page, "Continue");
  await new Promise((r) => setTimeout(r, 3000));
  console.log(await page.run("document.body.innerText"));
  expect(readFileSync(config, "utf8")).toBe(newer);
  writeFileSync(config, sound);
  await press(page, "Continue");
  await application.ready();
  await connectedUi(application);
  await application.end("SIGTERM");
});

it("says that a part of it is missing, and opens when it is back", async () => {
  const resources = join(desk.folder, "resources");
  cpSync(join(process.cwd(), "build", "resources"), resources, { recursive: true, verbatimSymlinks: true });
  const files = join(resources, "runtime", "gateway", "control-ui-dist");
  renameSync(files, `${files}.away`);
  const application = await desk.launch({ words: [`--resources=${resources}`] });
  const page = await bootPage(application, "A part of Pellowmarsh is missing");
  console.log(await page.run("document.body.innerText"));
  renameSync(`${files}.away`, files);
  await press(page, "Start anew");
  await application.ready();
  await connectedUi(application);
  await application.end("SIGTERM");
});
