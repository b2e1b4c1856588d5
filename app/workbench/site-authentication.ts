import { randomUUID } from "node:crypto";
import { recordOf } from "../core/record.ts";
import type { StorageRules } from "../platform/storage.ts";
import type { AppWindow } from "../platform/windows.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import { basicAuthPromptUrl } from "./site-authentication-page.ts";
import { httpUrl, withoutCredentials } from "./surface-addresses.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

export type LoginQuestion = Parameters<NonNullable<StorageRules["login"]>>[0];
export type Credentials = { readonly user: string; readonly password: string } | null;

/** The sign-in window of a surface while it is open. */
export interface NativeWorkbenchPendingAuthentication {
  /** Answers the site once, and ends the window. */
  finish(credentials: Credentials): void;
}

/**
 * Windows for one question, before the page has brought a document; and windows in a row that nobody fills in, whatever they
 * ask for. The window keeps the user from everything else, and a page can invent as many questions as it likes.
 */
const NATIVE_WORKBENCH_MAX_AUTH_ATTEMPTS = 3;
const NATIVE_WORKBENCH_AUTH_TIMEOUT_MS = 30_000;
const MAX_REALM = 512;
const MAX_USER = 1024;
const MAX_PASSWORD = 4096;

/**
 * A site or a proxy asks for a name and a password. The user answers in a small window of ours, for this one question. Null
 * shows what the site has for strangers.
 */
export async function answerLogin(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  question: LoginQuestion,
): Promise<Credentials> {
  const { scheme, url } = question;
  const refuse = (targetUrl: string, reason: string) => {
    manager.emit(record, "blocked-action", { action: "authentication", targetUrl, reason });
    return null;
  };
  const target = httpUrl(url);
  if (record.pendingAuthentication) return refuse(withoutCredentials(url), "authentication-already-pending");
  if (!target || scheme.toLowerCase() !== "basic") {
    return refuse(withoutCredentials(url), "unsupported-authentication");
  }
  if (record.disposed || record.crashed || record.owner.isDestroyed) return null;
  const key = challengeKey(question);
  const attempts = (record.authenticationAttempts.get(key) ?? 0) + 1;
  record.authenticationAttempts.set(key, attempts);
  if (Math.max(attempts, record.unansweredSignIns + 1) > NATIVE_WORKBENCH_MAX_AUTH_ATTEMPTS) {
    return refuse(target.origin, "authentication-attempt-limit");
  }
  return promptForBasicAuthentication(manager, record, {
    origin: question.isProxy ? null : target.origin,
    realm: question.realm.slice(0, MAX_REALM),
  });
}

function challengeKey({ host, isProxy, port, realm }: LoginQuestion): string {
  const asker = isProxy ? "proxy" : "origin";
  return [asker, host.toLowerCase(), port, realm.slice(0, MAX_REALM)].join("\0");
}

/** Who answers first, answers for good: the user, the clock, or whoever ends the question from outside. */
function promptForBasicAuthentication(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  challenge: { readonly origin: string | null; readonly realm: string },
): Promise<Credentials> {
  const { authenticationTimeoutMs = NATIVE_WORKBENCH_AUTH_TIMEOUT_MS, clock, platform } = manager.options;
  const storage = platform.storages.openStorage(`pellowmarsh-workbench-auth:${randomUUID()}`);
  storage.setRules({ request: () => "cancel" });
  const window = platform.windows.createWindow({
    size: { width: 440, height: 390 },
    minimumSize: { width: 380, height: 340 },
    title: "Sign in to preview",
    parent: record.owner,
    modal: true,
    fixedSize: true,
    page: { storage, devTools: false, dialogs: "on", spellCheck: false },
  });
  return new Promise((answer) => {
    let stopClock = () => {};
    const prompt: NativeWorkbenchPendingAuthentication = {
      finish(credentials) {
        if (record.pendingAuthentication !== prompt) return;
        record.pendingAuthentication = null;
        if (credentials) record.unansweredSignIns = 0;
        stopClock();
        answer(credentials);
        window.destroy();
      },
    };
    const cancel = () => prompt.finish(null);
    const startClock = () => {
      stopClock();
      stopClock = clock.after(authenticationTimeoutMs, cancel);
    };
    record.pendingAuthentication = prompt;
    record.unansweredSignIns += 1;
    startClock();
    for (const wake of [...record.browserBlockerWaiters]) wake();
    // Who is typing has not left.
    window.page.pressed.listen(startClock);
    window.page.willNavigate.listen((request) => request.refuse());
    window.page.rendererGone.listen(cancel);
    window.closed.listen(() => {
      cancel();
      storage.clear();
    });
    askForCredentials(window, basicAuthPromptUrl(challenge), () => record.pendingAuthentication === prompt)
      .then(prompt.finish)
      .catch(cancel);
  });
}

async function askForCredentials(
  window: AppWindow,
  url: string,
  isOpen: () => boolean,
): Promise<Credentials> {
  await window.page.load(url);
  if (!isOpen()) return null;
  window.show();
  const answer = recordOf(await window.page.runScript("answered"));
  const [user, password] = [textOf(answer?.user), textOf(answer?.password)];
  const isUsable =
    user.length <= MAX_USER && password.length <= MAX_PASSWORD && !`${user}${password}`.includes("\0");
  return answer && answer.cancelled === false && isUsable ? { user, password } : null;
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

export function cancelPendingAuthentication(record: NativeWorkbenchSurfaceRecord): void {
  record.pendingAuthentication?.finish(null);
}
