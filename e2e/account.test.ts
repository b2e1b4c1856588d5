import { readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { DesktopAccountState } from "../app/account/account-state.ts";
import { LOCAL_ACCOUNT_FILE, LocalAccountSecrets } from "../app/account/local-account-secrets.ts";
import { parseSavedAccount } from "../app/account/saved-account.ts";
import { connectedUi } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk, type RunningApplication } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach((context) => desk.clear(context));

const act = (page: DevToolsPage, action: string) =>
  page.run<DesktopAccountState>(`pellowmarshDesktop.accountAction("${action}")`);

const state = (page: DevToolsPage) => page.run<DesktopAccountState>("pellowmarshDesktop.getAccountState()");

const signedIn = (page: DevToolsPage) =>
  eventually("a session with a key", async () => {
    const found = await state(page);
    return found.status === "signed_in" && found.keyStatus === "ready" && found;
  });

async function start(): Promise<{ readonly application: RunningApplication; readonly page: DevToolsPage }> {
  const application = await desk.launch();
  await application.ready();
  return { application, page: await connectedUi(application) };
}

/** Signs in like a user. The tokens last no longer than it takes to use them, so each look at the service changes them. */
async function signIn(application: RunningApplication, page: DevToolsPage): Promise<DevToolsPage> {
  expect((await act(page, "login")).status).toBe("authorizing");
  const browser = await application.page(/\/api\/oauth\/authorize\?/);
  await browser.until("document.querySelector('[value=allow]')");
  await browser.run(`{
    document.querySelector("[name=lifetime]").value = "5";
    document.querySelector("[value=allow]").click();
  }`);
  const result = await application.page(/^http:\/\/127\.0\.0\.1:\d+\/oauth\/result\/[\w-]{43}$/);
  await result.until("document.querySelector('h1')?.textContent === '登录成功'");
  return result;
}

/** Tokens and key as they lie on disk, opened like the application does. */
function secrets(): readonly string[] {
  const accounts = join(desk.userData, "pellowmarsh", "desktop-account");
  const directory = join(accounts, readdirSync(accounts)[0] ?? "");
  const envelope = readFileSync(join(directory, LOCAL_ACCOUNT_FILE), "utf8");
  const { key, tokens } = parseSavedAccount(
    new LocalAccountSecrets(directory, process.platform).decrypt(envelope),
  );
  return [tokens?.accessToken, tokens?.refreshToken, key?.secret].map((secret) => secret ?? "missing");
}

/** Whatever holds one of them in the clear: files, and how processes were started. */
function leaks(secrets: readonly string[]): string[] {
  const files = readdirSync(desk.folder, { recursive: true }).map((name) => join(desk.folder, String(name)));
  const starts = desk.processes().flatMap(({ pid }) => [`/proc/${pid}/cmdline`, `/proc/${pid}/environ`]);
  return [...files, ...starts].filter((path) => {
    try {
      const bytes = readFileSync(path);
      return secrets.some((secret) => bytes.includes(secret));
    } catch {
      // A folder, or the browser has tidied up.
      return false;
    }
  });
}

it("keeps a sign-in over a quit in the middle of a token change, and ends it at the service with a logout", async () => {
  const services = await desk.startServices();
  const first = await start();
  await signIn(first.application, first.page);
  const { profile, wallet } = await signedIn(first.page);
  expect([profile?.displayName, wallet?.balances.available]).toEqual(["Ada Marsh", "25.00"]);
  expect(leaks([profile?.sessionId ?? ""])).toContainEqual(expect.stringContaining("events.jsonl"));
  expect(leaks(secrets())).toEqual([]);

  desk.companions.setFaults([{ id: "slow", at: "account POST /api/oauth/token", do: "delay", ms: 2_000 }]);
  await first.page.run("void pellowmarshDesktop.accountAction('refresh')");
  await desk.companions.until(({ event, id }) => event === "fault" && id === "slow");
  expect(await first.application.end("SIGTERM")).toBe(0);
  desk.companions.setFaults([]);

  const second = await start();
  expect((await signedIn(second.page)).profile).toEqual(profile);
  expect(await act(second.page, "logout")).toMatchObject({ status: "signed_out", profile: null });
  const { session } = await desk.companions.until("session-ended");
  expect(session).toBe(profile?.sessionId);

  await signIn(second.application, second.page);
  await signedIn(second.page);
  // From here on the network swallows whatever is sent.
  await services.end();
  const silence = createServer(() => {}).listen(Number(new URL(services.account).port), "127.0.0.1");
  try {
    await second.page.run("void pellowmarshDesktop.accountAction('refresh')");
    const begin = performance.now();
    expect(await second.application.end("SIGTERM")).toBe(0);
    expect(performance.now() - begin).toBeLessThan(10_000);
  } finally {
    silence.close();
  }
});
