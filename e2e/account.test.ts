/*
 * Follows an account through sign-in, token renewal, quitting, restarting and logout in the
 * running application, with the companion services on the other side. The tests steer it through
 * the page's desktop interface or its buttons, and read the services' events to learn what really
 * arrived there. Secrets are taken from the saved account and then searched for in files, process
 * data and the gateway's memory. Services have to be started before the application, and a sign-in
 * has to be complete before its secrets can be read.
 */
import { closeSync, openSync, readdirSync, readFileSync, readSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { DesktopAccountState } from "../app/account/account-state.ts";
import { connectedUi, openView, pressButton } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk, type RunningApplication } from "./running-application.ts";
import { allowSignIn, savedAccount } from "./sign-in.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach((context) => desk.clear(context));

/**
 * Resolves with the state after the action. The action is pasted into a script between double
 * quotes, so it must not contain any itself.
 */
const act = (page: DevToolsPage, action: string) =>
  page.run<DesktopAccountState>(`pellowmarshDesktop.accountAction("${action}")`);

const state = (page: DevToolsPage) => page.run<DesktopAccountState>("pellowmarshDesktop.getAccountState()");

/**
 * Signing in goes on after the browser's part is done, so this asks again until both the session
 * and its key are there. The condition ends in the state itself, which is what callers get.
 */
const signedIn = (page: DevToolsPage) =>
  eventually("a session with a key", async () => {
    const found = await state(page);
    return found.status === "signed_in" && found.keyStatus === "ready" && found;
  });

/**
 * A new launch on the same desk finds the data of the one before, which is how the first test
 * restarts the application.
 */
async function start(): Promise<{ readonly application: RunningApplication; readonly page: DevToolsPage }> {
  const application = await desk.launch();
  await application.ready();
  return { application, page: await connectedUi(application) };
}

/** Tokens expire so soon that each look at the service has to renew them. */
const LIFETIME_SECONDS = 5;

async function signIn(application: RunningApplication, page: DevToolsPage): Promise<void> {
  // The login action returns while the browser still has to give its consent. Callers go on to
  // signedIn to wait for the session itself.
  expect((await act(page, "login")).status).toBe("authorizing");
  await allowSignIn(application, LIFETIME_SECONDS);
}

/**
 * Reads the saved account anew at each call, since a renewal replaces tokens. Call it after
 * signedIn, when the key is there too.
 */
function secrets(): readonly string[] {
  const { key, tokens } = savedAccount(desk);
  return [tokens?.accessToken, tokens?.refreshToken, key?.secret].map((secret) => secret ?? "missing");
}

/** The files that hold one of the secrets in the clear, also the command lines and environments of processes. */
function leaks(secrets: readonly string[]): string[] {
  const files = readdirSync(desk.folder, { recursive: true }).map((name) => join(desk.folder, String(name)));
  // On Linux these two files show the arguments and the starting environment of a process, places
  // where a secret passed to a child would turn up.
  const starts = desk.processes().flatMap(({ pid }) => [`/proc/${pid}/cmdline`, `/proc/${pid}/environ`]);
  return [...files, ...starts].filter((path) => {
    try {
      const bytes = readFileSync(path);
      // Compares raw bytes, so binary files are searched as well. A secret that is encrypted or
      // encoded in some other way is not found.
      return secrets.some((secret) => bytes.includes(secret));
    } catch {
      // This is a folder, or the browser has deleted the file by now.
      return false;
    }
  });
}

/** Which of the texts a process has somewhere in its memory. */
function remembered(pid: number, texts: readonly string[]): string[] {
  const memory = openSync(`/proc/${pid}/mem`, "r");
  const found = new Set<string>();
  const block = Buffer.alloc(4 * 1024 * 1024);
  // Private and shared mappings both match, as long as they can be read and written. The addresses
  // are hexadecimal without a prefix.
  const writable = /^([0-9a-f]+)-([0-9a-f]+) rw/gm;
  for (const [, from = "", to = ""] of readFileSync(`/proc/${pid}/maps`, "utf8").matchAll(writable)) {
    const end = Number.parseInt(to, 16);
    // Blocks overlap, so that no text is cut in two.
    for (let at = Number.parseInt(from, 16); at < end; at += block.length - 4096) {
      try {
        const length = readSync(memory, block, 0, Math.min(block.length, end - at), at);
        const bytes = block.subarray(0, length);
        for (const text of texts) if (bytes.includes(text)) found.add(text);
      } catch {
        // The process has given this memory back by now.
      }
    }
  }
  closeSync(memory);
  return [...found];
}

it("keeps a sign-in over a quit in the middle of a token change, and ends it at the service with a logout", async () => {
  const services = await desk.startServices();
  const first = await start();
  await signIn(first.application, first.page);
  const { profile, wallet } = await signedIn(first.page);
  expect([profile?.displayName, wallet?.balances.available]).toEqual(["Ada Marsh", "25.00"]);
  // The session id is no secret and does stand in the event log. Finding it proves that leaks can
  // find something, before the next line expects nothing.
  expect(leaks([profile?.sessionId ?? ""])).toContainEqual(expect.stringContaining("events.jsonl"));
  expect(leaks(secrets())).toEqual([]);

  desk.companions.setFaults([{ id: "slow", at: "account POST /api/oauth/token", do: "delay", ms: 2_000 }]);
  // void drops the promise, so run returns at once. Waiting for the fault's event then makes sure
  // that the token request is on its way and held up for two seconds when the application is told
  // to quit.
  await first.page.run("void pellowmarshDesktop.accountAction('refresh')");
  await desk.companions.until(({ event, id }) => event === "fault" && id === "slow");
  expect(await first.application.end("SIGTERM")).toBe(0);
  // The delay must go before the second start, or renewals there would be slowed down as well.
  desk.companions.setFaults([]);

  const second = await start();
  // The same profile, session id included, means that the old session went on and no new sign-in
  // took place.
  expect((await signedIn(second.page)).profile).toEqual(profile);
  expect(await act(second.page, "logout")).toMatchObject({ status: "signed_out", profile: null });
  // The signed-out state alone would show just the application's side. The event proves that the
  // service ended this very session.
  const { session } = await desk.companions.until("session-ended");
  expect(session).toBe(profile?.sessionId);

  await signIn(second.application, second.page);
  await signedIn(second.page);
  // From here on the network swallows whatever is sent.
  await services.end();
  // Takes over the account service's port, which is free once the services have ended. Connections
  // are accepted but get no answer, so a request hangs instead of failing at once.
  const silence = createServer(() => {}).listen(Number(new URL(services.account).port), "127.0.0.1");
  try {
    await second.page.run("void pellowmarshDesktop.accountAction('refresh')");
    const begin = performance.now();
    expect(await second.application.end("SIGTERM")).toBe(0);
    // The refresh can't finish, so a quit that waited for it without a limit would run past these
    // ten seconds.
    expect(performance.now() - begin).toBeLessThan(10_000);
  } finally {
    silence.close();
  }
});

it("lets the agent ask models without having the key, until the user signs out", async () => {
  await desk.startServices();
  const { application, page } = await start();
  await openView(page, "/settings/account");
  await pressButton(page, "Sign in with your browser");
  await allowSignIn(application, LIFETIME_SECONDS);
  await pressButton(page, "Use my account");
  await page.until("document.querySelector('#source').value === 'account'");

  // The stream is read in the background and written to window.heard piece by piece. A normal end
  // and a broken connection leave different marks, on which the check after the sign-out depends.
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
  // Waits for the first words of the answer, so that the memory is searched while the gateway has
  // a model request open.
  await page.until("heard.includes('You asked: Why?')");
  const lease = "pm_local_";
  // The lease is expected in the gateway, the tokens and the key are not. It also shows that the
  // search found the right process.
  expect(remembered(desk.gatewayPid() ?? 0, [lease, ...secrets()])).toEqual([lease]);

  await pressButton(page, "Sign out");
  // The sign-out must cut the running answer as well as prevent new ones. The service's event
  // confirms that the stream ended there before it was whole.
  await page.until("heard.endsWith('[cut]')");
  expect(await desk.companions.until("model-stream-ended")).toMatchObject({ whole: false });
  await pressButton(page, "Ask");
  await page.until(`document.body.textContent.includes("The account can't be used for models now.")`);
  // The message alone could also follow a refusal by the service. One recorded request shows that
  // the second question didn't get that far.
  expect(desk.companions.events().filter(({ event }) => event === "model-request")).toHaveLength(1);
});
