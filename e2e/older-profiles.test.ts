import { createHash, randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { parse } from "smol-toml";
import { afterEach, beforeEach, expect, it } from "vitest";
import { connectedUi, openView, pressButton } from "./control-ui.ts";
import { DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach((context) => desk.clear(context));

const KEY = "sk-of-an-older-version";
const digest = createHash("sha256").update(KEY).digest("hex").slice(0, 8);
const config = () => join(desk.userData, "pellowmarsh", "config.toml");
const logged = (event: string) => desk.log().filter((record) => record.event === event);

it("takes over the key of an older profile, and puts that off when it is not possible", async () => {
  const older = join(desk.userData, "recovery-profiles", randomUUID());
  mkdirSync(join(older, "pellowmarsh"), { recursive: true });
  const credential = {
    provider: "anthropic",
    model: "an-old-model",
    apiKeyEnv: "ANTHROPIC_API_KEY",
    encryptedApiKey: Buffer.from(KEY).toString("base64"),
    encryption: "plain",
  };
  writeFileSync(join(older, "desktop-credential.json"), JSON.stringify(credential));
  // What its configuration said is lost, so the service comes from the credential.
  // The disk is full, or the old profile is damaged: that keeps nobody from working.
  desk.companions.setFaults([
    { id: "full", at: "recovery consolidate-profiles", do: "exit", code: 1, times: 1 },
  ]);
  const application = await desk.launch();
  await application.ready();
  const page = await connectedUi(application);
  const first = await desk.nextGateway();
  expect(first.keys).toEqual([]);
  await pressButton(page, "Try again");
  const isAdopted = () => logged("desktop_profile_consolidation_credential_acknowledged").length === 1;
  await eventually("the old key", isAdopted);
  expect((await desk.nextGateway(first)).keys).toEqual([{ name: "ANTHROPIC_API_KEY", sha256: digest }]);
  await openView(await connectedUi(application), "/settings");
  expect(await application.end("SIGTERM")).toBe(0);
  await eventually("an empty desk", () => desk.processes().length === 0);
  // The old key can't be read any more, neither here nor in the backups.
  const files = readdirSync(desk.userData, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => join(parentPath, name));
  expect(files.filter((path) => readFileSync(path).includes(credential.encryptedApiKey))).toEqual([]);
  expect(readdirSync(join(desk.userData, "recovery-profiles"))).toEqual([]);

  // The key is taken over only once. A damaged configuration is replaced and kept beside the new one, which still refuses
  // reports.
  writeFileSync(config(), "[privacy]\ndisable_network_observability = True\n");
  const second = await desk.launch();
  await second.ready();
  const ui = await connectedUi(second);
  expect(parse(readFileSync(config(), "utf8"))).toMatchObject({
    llm: { provider: "anthropic" },
    privacy: { disable_network_observability: true },
  });
  const aside = readdirSync(join(desk.userData, "pellowmarsh")).filter((name) => name.includes("damaged"));
  expect(aside).toHaveLength(1);
  expect(logged("desktop_profile_consolidation_credential_adopted")).toHaveLength(1);

  // The data of an older agent turns up while the user browses. Neither a look at the profile that fails nor the choice of
  // a place for that data takes the web page away.
  const site = createServer((_, response) => response.end("a page")).listen(0, "127.0.0.1");
  try {
    await once(site, "listening");
    const { port } = site.address() as AddressInfo;
    const surface = { version: 4, surfaceId: "tab", kind: "url-preview" };
    const request = { ...surface, payload: { url: `http://127.0.0.1:${port}/`, scopeId: "chat" } };
    await ui.run(`pellowmarshDesktop.createWorkbenchSurface(${JSON.stringify(request)})`);
    const tab = await DevToolsPage.find(second.port + 1, new RegExp(`:${port}/$`));
    await tab.run("document.title = 'mine'");
    mkdirSync(join(desk.userData, "pellowmarsh", "state", "workspace"));
    desk.companions.setFaults([{ id: "unseen", at: "recovery inspect", do: "exit", code: 1, times: 1 }]);
    const isReadyAgain = async (change: () => Promise<unknown>) => {
      const starts = logged("gateway_ready").length;
      await change();
      await eventually("the next gateway", () => logged("gateway_ready").length > starts);
    };
    await isReadyAgain(() => ui.run("pellowmarshDesktop.retryStartup()"));
    expect(logged("recovery_inspect_failed")).toHaveLength(1);
    const workspace = JSON.stringify({ workspace: join(desk.userData, "pellowmarsh", "workspace") });
    await isReadyAgain(async () => {
      const answer = await ui.run(`pellowmarshDesktop.chooseLegacyAgentDataLocation(${workspace})`);
      expect(answer).toMatchObject({ ok: true });
    });
    expect(await tab.run("document.title")).toBe("mine");
    await ui.run("pellowmarshDesktop.destroyWorkbenchSurface('tab')");
  } finally {
    site.close();
    site.closeAllConnections();
  }
  expect(await second.end("SIGTERM")).toBe(0);
  await eventually("an empty desk", () => desk.processes().length === 0);
});
