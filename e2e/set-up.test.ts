import { createHash } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { parse } from "smol-toml";
import { afterEach, beforeEach, expect, it } from "vitest";
import { connectedUi, openView, pressButton } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach((context) => desk.clear(context));

/** Presses the keys with these names, and types all other words. */
async function type(page: DevToolsPage, ...words: readonly string[]): Promise<void> {
  const codes: Readonly<Record<string, number>> = {
    Tab: 9,
    Enter: 13,
    Escape: 27,
    ArrowUp: 38,
    ArrowDown: 40,
  };
  for (const word of words) {
    const code = codes[word];
    if (code === undefined) await page.send("Input.insertText", { text: word });
    else {
      const key = { key: word, code: word, windowsVirtualKeyCode: code };
      await page.send("Input.dispatchKeyEvent", {
        type: "keyDown",
        ...key,
        ...(word === "Enter" && { text: "\r" }),
      });
      await page.send("Input.dispatchKeyEvent", { type: "keyUp", ...key });
    }
  }
}

/** The accessible name of what has the keyboard. */
async function focused(page: DevToolsPage): Promise<string> {
  const { nodes } = (await page.send("Accessibility.getFullAXTree")) as {
    readonly nodes: readonly {
      readonly name?: { readonly value: string };
      readonly properties?: readonly { readonly name: string; readonly value: { readonly value: unknown } }[];
    }[];
  };
  const isFocused = ({ properties }: (typeof nodes)[number]) =>
    properties?.some(({ name, value }) => name === "focused" && value.value === true);
  return nodes.findLast(isFocused)?.name?.value ?? "";
}

/** Presses Tab until the element with this name has the keyboard. */
async function tabTo(page: DevToolsPage, name: string): Promise<void> {
  const passed: string[] = [];
  while (passed.at(-1) !== name) {
    if (passed.length > 20) throw new Error(`No way to "${name}": ${passed.join(", ")}`);
    await type(page, "Tab");
    passed.push(await focused(page));
  }
}

const status = (page: DevToolsPage) =>
  page.run<string>("document.querySelector('.test [role=status]').textContent");

it("takes a new user from the first window to a gateway with their model, with the keyboard alone", async () => {
  const key = "sk-a-key-that-must-not-leak";
  const application = await desk.launch({ asksForSetUp: true });
  const page = await application.setUpPage();

  await tabTo(page, "Provider");
  await type(page, "ArrowDown", "ArrowUp", "Escape");
  expect([await focused(page), await page.run("document.querySelector('#provider-list')")]).toEqual([
    "Provider",
    null,
  ]);
  await type(page, "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown");
  expect(await focused(page)).toBe("Anthropic");
  await type(page, "Enter");
  expect(await focused(page)).toBe("Provider");

  // Enter in a field does nothing. The test says what it lacks, and goes there.
  await tabTo(page, "API key");
  await type(page, "bad-key", "Enter");
  await tabTo(page, "Test connection (optional)");
  await type(page, "Enter");
  expect(await focused(page)).toBe("Model name");
  await type(page, "claude-opus-9");
  desk.companions.setFaults([{ id: "slow", at: "probe", do: "delay", ms: 1_000 }]);
  await tabTo(page, "Test connection (optional)");
  await type(page, "Enter");
  await desk.companions.until(({ event, id }) => event === "fault" && id === "slow");
  const visible = desk.processes().flatMap(({ pid, command }) => {
    const path = `/proc/${pid}/environ`;
    return [command, existsSync(path) ? readFileSync(path, "utf8") : ""];
  });
  expect(visible.join("\n")).toContain("probe-draft");
  expect(visible.join("\n")).not.toContain("bad-key");
  await page.until(`document.querySelector("#api-key").ariaInvalid === "true"`);
  expect(await status(page)).toBe("The key was rejected. Check it and paste it again.");

  await page.run("document.querySelector('#api-key').select(); document.querySelector('#api-key').focus()");
  await type(page, key);
  expect(await status(page)).toBe("Not tested");
  await tabTo(page, "Test connection (optional)");
  await type(page, "Enter");
  await page.until(`/^Verified · \\d+ ms$/.test(document.querySelector(".test [role=status]").textContent)`);

  await tabTo(page, "Save and enter");
  await type(page, "Enter");
  await connectedUi(application);
  await eventually("the window's end", () => page.hasGone);
  expect((await desk.nextGateway()).keys).toEqual([{ name: "ANTHROPIC_API_KEY", sha256: digest(key) }]);
  const config = parse(readFileSync(join(desk.userData, "pellowmarsh", "config.toml"), "utf8"));
  expect(config).toMatchObject({
    llm: { provider: "anthropic", model: "claude-opus-9" },
    tervane_router: { enabled: false },
  });
  expect(desk.log().find(({ event }) => event === "onboarding_save_finished")).toMatchObject({
    outcome: "ok",
    writerAdmitted: true,
  });
});

const digest = (key: string) => createHash("sha256").update(key).digest("hex").slice(0, 8);

it("goes on with the maker's account, in the language of the page, until a later set-up brings a key", async () => {
  await desk.startServices();
  const application = await desk.launch({ asksForSetUp: true });
  const page = await application.setUpPage();
  await page.run(`{
    const language = document.querySelector("#language");
    language.value = "de";
    language.dispatchEvent(new Event("change", { bubbles: true }));
  }`);
  await pressButton(page, "Bei Cindervault anmelden");
  const question = await application.page(/\/api\/oauth\/authorize/);
  await question.until("document.querySelector('[value=allow]')");
  await question.run("document.querySelector('[value=allow]').click()");
  await pressButton(page, "Mit diesem Konto fortfahren");
  const ui = await connectedUi(application);
  expect(await ui.run("pellowmarshDesktop.getAccountState()")).toMatchObject({ source: "account" });
  expect(await ui.run("pellowmarshDesktop.getOsLocale()")).toBe("de");
  await eventually("the window's end", () => page.hasGone);

  // The account needs no key of the user's own, and the search has one.
  const first = await desk.nextGateway();
  await ui.run("pellowmarshDesktop.saveDesktopSettings({ searchProvider: 'brave', searchApiKey: 'search' })");
  expect((await desk.nextGateway(first)).keys).toEqual([
    { name: "BRAVE_SEARCH_API_KEY", sha256: digest("search") },
  ]);
  await openView(await connectedUi(application), "/settings/data");
  await pressButton(ui, "Reset the setup…");
  await pressButton(ui, "Reset the setup");
  const again = await application.setUpPage();
  await again.run("document.querySelector('#api-key').focus()");
  await type(again, "sk-own");
  await pressButton(again, "Speichern und loslegen");
  await eventually("the window's end", () => again.hasGone);
  expect(await (await connectedUi(application)).run("pellowmarshDesktop.getAccountState()")).toMatchObject({
    status: "signed_in",
    source: "manual",
  });
});

it("asks again after an application that ended while it asked, and keeps to an answer and a refusal", async () => {
  const first = await desk.launch({ asksForSetUp: true });
  await first.setUpPage();
  await first.end("SIGKILL");
  const second = await desk.launch({ asksForSetUp: true });
  await pressButton(await second.setUpPage(), "Set up later");
  const refusal = "pellowmarshDesktop.saveDesktopSettings({ disableNetworkObservability: true })";
  await (await connectedUi(second)).run(refusal);
  await second.end("SIGTERM");
  // The question would come before the first gateway.
  const third = await connectedUi(await desk.launch({ asksForSetUp: true }));
  expect(await third.run("pellowmarshDesktop.getDesktopSettings()")).toMatchObject({
    disableNetworkObservability: true,
  });
});
