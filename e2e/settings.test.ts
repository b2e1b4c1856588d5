import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { parse } from "smol-toml";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { CompanionEvent } from "../companions/common/control.ts";
import { freePort } from "../companions/gateway/testing.ts";
import { connectedUi, openView } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach(async (context) => {
  if (context.task.result?.state === "fail") {
    console.log(
      "FAILED",
      desk
        .log()
        .slice(-90)
        .map((r) => JSON.stringify(r))
        .join("\n"),
      "\n",
      desk.processes(),
    );
  }
  await desk.clear();
});

const digest = (key: string) => createHash("sha256").update(key).digest("hex").slice(0, 8);
const ANSWER = "document.querySelector('#settings [role=status]').textContent";

/** Types into the form and presses Save. */
async function submit(page: DevToolsPage, fields: Readonly<Record<string, string>>): Promise<void> {
  await page.run(`{
    const form = document.querySelector("#settings");
    for (const [name, value] of Object.entries(${JSON.stringify(fields)})) {
      form.elements[name].value = value;
      form.elements[name].dispatchEvent(new Event("change"));
    }
    form.querySelector("[type=submit]").click();
  }`);
}

async function save(page: DevToolsPage, fields: Readonly<Record<string, string>>): Promise<string> {
  await submit(page, fields);
  await page.until(`!/^(Saving|$)/.test(${ANSWER})`);
  return page.run<string>(ANSWER);
}

/** Both files, which must always tell the same. */
function saved() {
  const read = (...path: string[]) => readFileSync(join(desk.userData, ...path), "utf8");
  const { llm } = parse(read("pellowmarsh", "config.toml")) as { llm: Record<string, string> };
  const credential = JSON.parse(read("desktop-credential.json"));
  expect([llm.provider, llm.model]).toEqual([credential.provider, credential.model]);
  return credential;
}

const starts = () => desk.companions.events().filter(({ event }) => event === "started");

/** The next gateway, with the page connected to it. */
async function nextGateway(known: number): Promise<CompanionEvent> {
  const started = await eventually("another gateway", () => starts()[known]);
  await desk.companions.until(({ event, pid }) => event === "channel-open" && pid === started.pid, 30_000);
  expect(starts()).toHaveLength(known + 1);
  return started;
}

/** All files below a folder that hold one of the texts. */
function filesWith(folder: string, texts: readonly string[]): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => existsSync(path) && texts.some((text) => readFileSync(path).includes(text)));
}

it("brings the gateway back with a new key, which nobody can read anywhere", async () => {
  const application = await desk.launch();
  await application.ready();
  const page = await connectedUi(application);
  await openView(page, "/settings");
  const key = "sk-a-key-that-must-not-leak";
  const searchKey = "search-key-that-must-not-leak";
  const fields = { provider: "anthropic", apiKey: key, searchProvider: "brave", searchApiKey: searchKey };
  expect(await save(page, fields)).toBe("Saved.");
  expect(saved()).toMatchObject({ provider: "anthropic", searchProvider: "brave" });
  const { keys, pid } = await nextGateway(1);
  expect(keys).toEqual([
    { name: "ANTHROPIC_API_KEY", sha256: digest(key) },
    { name: expect.any(String), sha256: digest(searchKey) },
  ]);

  const traces = [key, searchKey].flatMap((text) => [
    text,
    Buffer.from(text).toString("base64").slice(0, -4),
  ]);
  expect(filesWith(desk.folder, traces)).toEqual([]);
  expect(traces.filter((text) => application.output.includes(text))).toEqual([]);
  for (const { command } of desk.processes()) for (const text of traces) expect(command).not.toContain(text);

  // The gateway crashes, and the user saves before it is back.
  process.kill(pid, "SIGKILL");
  await eventually("the restart's plan", () =>
    desk.log().some(({ event }) => event === "gateway_unexpected_exit_restart_scheduled"),
  );
  expect(await save(page, { model: "another-model" })).toBe("Saved.");
  expect(saved().model).toBe("another-model");
  expect((await nextGateway(2)).keys).toEqual(keys);
  expect(await application.end("SIGTERM")).toBe(0);
  await eventually("no process left", () => desk.processes().length === 0);
});

it("loses no change, whatever happens to the save", async () => {
  // A port of its own: after a lost one, the quit would ask.
  const port = String(await freePort());
  const application = await desk.launch({ environment: { PELLOWMARSH_DESKTOP_GATEWAY_PORT: port } });
  await application.ready();
  const page = await connectedUi(application);
  await openView(page, "/settings");
  expect(await save(page, { provider: "anthropic", apiKey: "first-key", model: "first" })).toBe("Saved.");
  await nextGateway(1);

  desk.companions.setFaults([
    { id: "no", at: "recovery apply-settings", do: "refuse", code: "settings_changed" },
  ]);
  expect(await save(page, { model: "refused" })).toContain("not applied (settings_changed)");
  expect(saved().model).toBe("first");
  await nextGateway(2);

  // The engine dies when it has replaced one of the two files: the next start finishes its work.
  desk.companions.setFaults([
    { id: "torn", at: "recovery apply-settings between-renames", do: "die", times: 1 },
  ]);
  expect(await save(page, { model: "torn" })).toContain("failed");
  await nextGateway(3);
  expect(saved().model).toBe("torn");

  // The user leaves in the middle of a save.
  desk.companions.setFaults([
    { id: "slow", at: "recovery apply-settings before-journal", do: "delay", ms: 3_000 },
  ]);
  await submit(page, { model: "last", apiKey: "last-key" });
  await desk.companions.until(({ event, id }) => event === "fault" && id === "slow", 30_000);
  await page.run("void pellowmarshDesktop.quitApp()");
  expect(await application.end()).toBe(0);
  expect(saved().model).toBe("last");
  await eventually("no process left", () => desk.processes().length === 0);
  expect(starts()).toHaveLength(4);

  const next = await desk.launch();
  await next.ready();
  await connectedUi(next);
  expect((await nextGateway(4)).keys).toEqual([{ name: "ANTHROPIC_API_KEY", sha256: digest("last-key") }]);
});
