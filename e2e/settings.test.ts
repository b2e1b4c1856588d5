import { createHash } from "node:crypto";
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { parse } from "smol-toml";
import type { DevToolsPage } from "./devtools-page.ts";
import { Desk } from "./running-application.ts";

let desk: Desk;
afterEach(() => desk.clear());

it("explore", async () => {
  desk = new Desk();
  const app = await desk.launch();
  await app.ready();
  const page = await app.controlUi();
  await page.until("document.querySelector('#pulse')?.textContent === 'Connected'");
  await page.run(`document.querySelector('a[href="/settings"]').click()`);
  await page.until("document.querySelector('#settings')");
  await page.run(`document.querySelector('#apiKey').focus()`);
  await page.send("Input.insertText", { text: "sk-first-key-0123456789" });
  const t = Date.now();
  await page.run(`document.querySelector('#settings button[type=submit]').click()`);
  await page.until("/Saved|rror|ailed/.test(document.querySelector('#settings [role=status]').textContent)");
  console.log(Date.now() - t, await page.run(`document.body.innerText`));
  await new Promise((r) => setTimeout(r, 3000));
  console.log(await page.run(`document.body.innerText`));
  console.log(desk.companions.events().map((e) => JSON.stringify(e)).join("\n"));
  console.log(desk.log().map((r) => JSON.stringify(r)).join("\n"));
  console.log(readFileSync(join(desk.userData, "desktop-credential.json"), "utf8"));
  console.log(readFileSync(join(desk.userData, "pellowmarsh/config.toml"), "utf8"));
  console.log(readdirSync(desk.userData));
  console.log(desk.processes().map((p) => p.command.slice(0, 150)).join("\n"));
  console.log(await app.end("SIGTERM"));
  console.log(app.output);
  console.log(desk.processes());
});
