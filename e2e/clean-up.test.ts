import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type TextKey, textsFor } from "../app/src/page/boot-texts.ts";
import { connectedUi, pressButton } from "./control-ui.ts";
import { Desk } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach((context) => desk.clear(context));

const words = (key: TextKey) => textsFor("en")[key];

it("leads somebody whose settings are damaged over one question to a new set-up", async () => {
  mkdirSync(desk.userData);
  writeFileSync(join(desk.userData, "desktop-credential.json"), '{"provider":');
  const application = await desk.launch();
  const page = await application.page(/\/boot\.html$/);
  const isShown = (title: TextKey) =>
    page.until(`document.querySelector('h1').textContent === ${JSON.stringify(words(title))}`);
  await isShown("settings.title");
  await pressButton(page, words("action.askReset"));
  await isShown("reset.title");
  // One press of Enter too many takes nothing away.
  expect(await page.run("document.activeElement.textContent")).toBe(words("action.keep"));
  await pressButton(page, words("action.keep"));
  await isShown("settings.title");
  await pressButton(page, words("action.askReset"));
  await pressButton(page, words("action.reset"));
  await pressButton(await application.setUpPage(), "Set up later");
  await connectedUi(application);
});
