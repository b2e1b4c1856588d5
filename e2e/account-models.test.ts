/*
 * Takes the running application through a sign-in, a question to a model and a sign-out, and
 * checks where the account's key can be found. The key is read from the saved account on disk and
 * then looked for in the gateway's memory through Linux's /proc. This happens while an answer is
 * still streaming, so the gateway is in the middle of using the account.
 */
import { closeSync, openSync, readdirSync, readFileSync, readSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { LOCAL_ACCOUNT_FILE, LocalAccountSecrets } from "../app/account/local-account-secrets.ts";
import { parseSavedAccount } from "../app/account/saved-account.ts";
import { connectedUi, openView, pressButton } from "./control-ui.ts";
import { Desk } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach((context) => desk.clear(context));

/** The managed key as it lies on disk, opened like the application does. */
function managedKey(): string {
  // Takes the first folder it finds, which is enough as the test signs in with one account. The
  // sign-in must have been saved before this is called.
  const accounts = join(desk.userData, "pellowmarsh", "desktop-account");
  const directory = join(accounts, readdirSync(accounts)[0] ?? "");
  const envelope = readFileSync(join(directory, LOCAL_ACCOUNT_FILE), "utf8");
  const secrets = new LocalAccountSecrets(directory, process.platform);
  return parseSavedAccount(secrets.decrypt(envelope)).key?.secret ?? "missing";
}

/** Which of the texts a process has somewhere in its memory. */
function remembered(pid: number, texts: readonly string[]): string[] {
  const memory = openSync(`/proc/${pid}/mem`, "r");
  const found = new Set<string>();
  const block = Buffer.alloc(4 * 1024 * 1024);
  // Picks the mappings that are readable and writable from lines such as "7f00a000-7f00b000 rw-p".
  // Text in read-only mappings is not looked at.
  const writable = /^([0-9a-f]+)-([0-9a-f]+) rw/gm;
  for (const [, from = "", to = ""] of readFileSync(`/proc/${pid}/maps`, "utf8").matchAll(writable)) {
    const end = Number.parseInt(to, 16);
    // Blocks overlap, so that no text is cut in two.
    for (let at = Number.parseInt(from, 16); at < end; at += block.length - 4096) {
      try {
        // The position in the file is the address in the process. The last block of a mapping is
        // shortened, so that the read doesn't run past its end.
        const length = readSync(memory, block, 0, Math.min(block.length, end - at), at);
        const bytes = block.subarray(0, length);
        for (const text of texts) if (bytes.includes(text)) found.add(text);
      } catch {
        // The process has given it back meanwhile.
      }
    }
  }
  closeSync(memory);
  return [...found];
}

it("lets the agent ask models without having the key, until the user signs out", async () => {
  await desk.startServices();
  const application = await desk.launch();
  await application.ready();
  const page = await connectedUi(application);
  await openView(page, "/settings/account");
  await pressButton(page, "Sign in with your browser");
  const browser = await application.page(/\/api\/oauth\/authorize\?/);
  await browser.until("document.querySelector('[value=allow]')");
  await browser.run("document.querySelector('[value=allow]').click()");
  await pressButton(page, "Use my account");
  await page.until("document.querySelector('#source').value === 'account'");

  // The script starts listen without waiting for it, so run can return while the answer is still
  // coming in. What arrives collects in window.heard, where later steps look; the end mark tells a
  // finished stream from a broken one.
  await page.run(`{
    window.heard = "";
    const body = JSON.stringify({ question: "Why?", model: "marsh-talkative" });
    const listen = async () => {
      const headers = { "content-type": "application/json" };
      const answer = await fetch("/api/companion/ask", { method: "POST", headers, body });
      const reader = answer.body.pipeThrough(new TextDecoderStream()).getReader();
      for (let part = await reader.read(); !part.done; part = await reader.read()) heard += part.value;
    };
    void listen().then(() => { heard += "[end]" }, () => { heard += "[cut]" });
  }`);
  await page.until("heard.includes('You asked: Why?')");
  const lease = "pm_local_";
  // Finding the lease shows that the search works, which gives weight to the key's absence.
  // Without a gateway the pid would be 0, and opening its memory fails the test.
  expect(remembered(desk.gatewayPid() ?? 0, [lease, managedKey()])).toEqual([lease]);

  await pressButton(page, "Sign out");
  await page.until("heard.endsWith('[cut]')");
  expect(await desk.companions.until("model-stream-ended")).toMatchObject({ whole: false });
  await pressButton(page, "Ask");
  await page.until(`document.body.textContent.includes("The account can't be used for models now.")`);
  // The second question was refused before it reached the service, so the one request there is
  // still the first.
  expect(desk.companions.events().filter(({ event }) => event === "model-request")).toHaveLength(1);
});
