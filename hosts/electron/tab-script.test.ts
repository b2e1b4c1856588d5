import { fileURLToPath } from "node:url";
import { buildSync } from "esbuild";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findBrowser } from "../chromium/find-browser.ts";

/** The page script of browser tabs, in a real browser. */

/** What the released host's engine has in place of this browser's: it asks at once, or fails. */
const ENGINE = `
  const credentials = globalThis.CredentialsContainer?.prototype ?? {};
  for (const name of ["get", "create", "preventSilentAccess"]) credentials[name] = async () => "asked";
  globalThis.sent = [];
  const require = () => ({
    contextBridge: {
      exposeInMainWorld: (name, functions) => Reflect.set(globalThis, name, functions),
      // Functions travel as text.
      executeInMainWorld: ({ func }) => (0, eval)("(" + func + ")")(),
    },
    ipcRenderer: { send: (channel) => sent.push(channel) },
  });
`;

let browser: Browser;
let page: Page;

beforeAll(async () => {
  const entryPoints = [fileURLToPath(new URL("page/prompt.ts", import.meta.url))];
  const external = ["electron"];
  const { outputFiles } = buildSync({ entryPoints, external, bundle: true, write: false, format: "cjs" });
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  const context = await browser.newContext();
  await context.addInitScript(`{ ${ENGINE} ${outputFiles[0]?.text} }`);
  await context.route("**", (route) =>
    route.fulfill({ contentType: "text/html", body: "<input autofocus>" }),
  );
  // This refuses all permissions, as the released host's engine does before the user was asked.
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

test("tells of words that come without keys, but not of what a page writes itself", async () => {
  const input = await page.context().newCDPSession(page);
  const caret = { selectionStart: 2, selectionEnd: 2 };
  const sent = () => page.evaluate("sent.splice(0)");
  await input.send("Input.insertText", { text: "Dictated words" });
  expect(await sent()).toEqual(["written"]);
  await input.send("Input.imeSetComposition", { text: "ni", ...caret });
  expect(await sent()).toEqual(["written"]);
  await page.evaluate('document.execCommand("insertText", false, "written by a script")');
  expect(await sent()).toEqual([]);
});

test("nothing fails in a page that isn't safe, and has fewer functions", async () => {
  const failures: Error[] = [];
  page.on("pageerror", (error) => failures.push(error));
  await page.goto("http://site.test/");
  expect(failures).toEqual([]);
});
