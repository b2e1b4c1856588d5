import { fileURLToPath } from "node:url";
import { buildSync } from "esbuild";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findBrowser } from "../chromium/find-browser.ts";

/** What the released host's engine does in place of this browser: it asks at once, or fails. */
const ENGINE = `
  const credentials = globalThis.CredentialsContainer?.prototype ?? {};
  for (const name of ["get", "create", "preventSilentAccess"]) credentials[name] = async () => "asked";
`;

let browser: Browser;
let page: Page;

beforeAll(async () => {
  const entryPoints = [fileURLToPath(new URL("page/web-repairs.ts", import.meta.url))];
  const built = buildSync({ entryPoints, bundle: true, write: false, format: "iife", globalName: "repairs" });
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  const context = await browser.newContext();
  // It travels to pages as text.
  const asText = `(() => { ${built.outputFiles[0]?.text} return "(" + repairs.repairWeb + ")()"; })()`;
  await context.addInitScript(`{ ${ENGINE} } (0, eval)(${asText});`);
  await context.route("**", (route) => route.fulfill({ contentType: "text/html", body: "" }));
  // Refuses all others, as that engine does before anybody was asked.
  await context.grantPermissions([]);
  page = await context.newPage();
  await page.goto("https://site.test/");
});
afterAll(() => browser.close());

const state = (name: string) => `navigator.permissions.query({ name: "${name}" }).then(({ state }) => state)`;
const form = 'mediation: "conditional", publicKey: {}';

test.each([
  ["looks first, and may still ask for the camera", state("camera"), "prompt"],
  ["looks first, and may never notify", state("notifications"), "denied"],
  ["finds nobody to keep a password", "typeof PasswordCredential", "undefined"],
  ["finds no passkeys for its fields", "PublicKeyCredential.isConditionalMediationAvailable()", false],
  ["offers them all the same, and waits", `navigator.credentials.get({ ${form} })`, "waits"],
  ["gives up", `navigator.credentials.get({ ${form}, signal: AbortSignal.abort("left") })`, "left"],
  ["makes a passkey unasked", `navigator.credentials.create({ ${form} })`, "NotAllowedError"],
  ["is asked for a passkey", "navigator.credentials.get({ publicKey: {} })", "asked"],
  ["signs its user out", "navigator.credentials.preventSilentAccess()", undefined],
])("a page that %s", async (_what, code, expected) => {
  const late = 'new Promise((end) => setTimeout(end, 100, "waits"))';
  const told = `Promise.race([${code}, ${late}]).catch((error) => error.name ?? error)`;
  expect(await page.evaluate(told)).toBe(expected);
});

test("a page that isn't safe has fewer functions, and nothing fails there", async () => {
  const failures: Error[] = [];
  page.on("pageerror", (error) => failures.push(error));
  await page.goto("http://site.test/");
  expect(failures).toEqual([]);
});
