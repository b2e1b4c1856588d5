/** From the wish to sign in to a session that is saved. The user decides in their browser. */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import type { Server } from "node:http";
import { AccountError, codeOf } from "./account-error.ts";
import { type DesktopAccountState, NO_SESSION } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { canRecoverAccountStorage } from "./local-account-secrets.ts";
import type { CindervaultLoginResult } from "./login-result.ts";
import { type AccountTokens, emptySavedAccount } from "./saved-account.ts";
import { CLIENT, SCOPES } from "./service-requests.ts";
import { CALLBACK_PATH, closeServer, listenForCallback } from "./sign-in-callback.ts";

/** The browser's question may stand this long. */
const AUTHORIZATION_MS = 300_000;

/** A sign-in whose question stands in the browser. */
export interface LoginAttempt {
  readonly state: string;
  /** Proves at the token endpoint that the code was meant for us. */
  readonly verifier: string;
  readonly redirect: string;
  readonly url: string;
  readonly server: Server;
  readonly cancelTimeout: () => void;
  /** That of the account when this sign-in began. */
  readonly epoch: number;
  /** For the offer that this sign-in may lead to. */
  readonly primaryActivationId: string;
  readonly primaryActivationVersion: number;
}

function randomToken(): string {
  return randomBytes(32).toString("base64url");
}

/** What a user asks for who wants to sign in. When what is stored is lost, they are first asked whether to set it aside. */
export function requestAccountLogin(
  account: CindervaultAccount,
  confirmReset: () => Promise<boolean>,
): Promise<DesktopAccountState> {
  return account.loginRequest.run(async () => {
    await account.initialize();
    const { errorCode, status } = account.state;
    if (status !== "storage_unavailable" || !canRecoverAccountStorage(errorCode)) return account.login();
    return (await confirmReset()) ? account.recoverLogin() : account.snapshot();
  });
}

export async function startLogin(account: CindervaultAccount): Promise<DesktopAccountState> {
  // Whoever chooses their own models while the browser is open wants no offer afterwards.
  const { primaryActivationVersion } = account;
  await account.initialize();
  account.assertOpen();
  assertStorage(account);
  if (account.attempt) return account.snapshot();
  await waitForEarlierSession(account);
  account.assertOpen();
  if (account.state.status === "verifying") throw new AccountError("ACCOUNT_LOGIN_IN_PROGRESS");
  if (account.saved.tokens) throw new AccountError("ACCOUNT_LOGOUT_REQUIRED");

  account.dropPrimaryActivation();
  account.sourceSelectionVersion++;
  account.loginResult?.close();
  account.loginResult = null;
  const installationId = await account.installation();
  account.assertOpen();

  const epoch = ++account.epoch;
  const { port, server } = await listenForCallback(account, (code, answered, result) =>
    code ? finishLogin(account, code, answered, result) : denyLogin(account, result),
  );
  if (account.admissionClosed || account.epoch !== epoch) {
    closeServer(server);
    account.assertOpen();
    // The user has signed out meanwhile.
    return account.snapshot();
  }
  const [state, verifier] = [randomToken(), randomToken()];
  const redirect = `http://127.0.0.1:${port}${CALLBACK_PATH}`;
  const query = new URLSearchParams({
    response_type: "code",
    client_id: CLIENT,
    redirect_uri: redirect,
    state,
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
    scope: SCOPES,
    installation_id: installationId,
  });
  const attempt: LoginAttempt = {
    state,
    verifier,
    redirect,
    url: `${account.origin}/api/oauth/authorize?${query}`,
    server,
    cancelTimeout: account.clock.after(AUTHORIZATION_MS, () => timeOut(account)),
    epoch,
    primaryActivationId: randomUUID(),
    primaryActivationVersion,
  };
  account.attempt = attempt;
  const loginExpiresAt = account.clock.wall() + AUTHORIZATION_MS;
  account.publish({ status: "authorizing", errorCode: null, loginExpiresAt });
  try {
    await account.deps.openExternal(attempt.url);
  } catch {
    if (account.attempt === attempt) account.publish({ errorCode: "ACCOUNT_BROWSER_UNAVAILABLE" });
  }
  return account.snapshot();
}

function assertStorage(account: CindervaultAccount): void {
  try {
    if (account.state.status === "storage_unavailable") throw new Error("The stored record is unread.");
    account.deps.assertSecureStorage();
  } catch {
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  }
}

/** The service keeps one session for each installation: what still runs for an older one could end the new. */
async function waitForEarlierSession({ flights }: CindervaultAccount): Promise<void> {
  const { completion, keyLoad, logout, refresh, verification } = flights;
  for (const flight of [completion, logout, verification, refresh, keyLoad]) await flight.settled();
}

function timeOut(account: CindervaultAccount): void {
  const tell = () => account.publish({ errorCode: "ACCOUNT_LOGIN_TIMEOUT" });
  account.cancel().then(tell, () => {});
}

/** Sets aside a record that cannot be read, and signs in anew. Only for who has agreed to it. */
export async function recoverAndLogin(account: CindervaultAccount): Promise<DesktopAccountState> {
  await account.initialize();
  await account.waitForWrites();
  account.assertOpen();
  const { errorCode, status } = account.state;
  if (status !== "storage_unavailable" || !canRecoverAccountStorage(errorCode)) {
    throw new AccountError("ACCOUNT_RECOVERY_UNAVAILABLE");
  }
  const saved = { ...emptySavedAccount(), recoveryPending: true };
  try {
    account.deps.assertSecureStorage();
    account.deps.recoverStorage(JSON.stringify(saved));
  } catch {
    throw new AccountError("ACCOUNT_RECOVERY_FAILED");
  }
  account.saved = saved;
  account.isRecordUnread = false;
  account.epoch++;
  account.sourceSelectionVersion++;
  account.suppressPrimaryActivation();
  account.invalidate();
  account.links = {};
  account.logoutPersistencePending = false;
  account.revocationPersistencePending = false;
  account.publish({
    ...NO_SESSION,
    status: "signed_out",
    errorCode: null,
    walletErrorCode: null,
    loginExpiresAt: null,
  });
  account.startPolling();
  return account.login();
}

/** Turns the browser's answer into a session. */
async function completeLogin(
  account: CindervaultAccount,
  code: string,
  attempt: LoginAttempt,
): Promise<void> {
  account.publish({ status: "verifying", loginExpiresAt: null });
  const tokens = await account.exchange({
    grant_type: "authorization_code",
    code,
    redirect_uri: attempt.redirect,
    code_verifier: attempt.verifier,
  });
  // Whoever has cancelled meanwhile is not signed in by a late answer.
  if (account.epoch !== attempt.epoch) return account.revokeUnacceptedLogin(tokens);
  account.saved.tokens = tokens;
  try {
    await account.persist(attempt.epoch);
  } catch {
    await abandonTokens(account, tokens);
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  }
  if (account.epoch !== attempt.epoch) return;
  account.preparePrimaryActivation(attempt, tokens);
  if (!account.admissionClosed) await account.verify(true);
}

async function abandonTokens(account: CindervaultAccount, tokens: AccountTokens): Promise<void> {
  if (account.saved.tokens === tokens) account.saved.tokens = null;
  await account.logoutTombstone().catch(() => {});
  await account.revokeUnacceptedLogin(tokens);
}

/** The user has changed their mind. */
export async function cancel(account: CindervaultAccount): Promise<DesktopAccountState> {
  account.assertOpen();
  const { status } = account.state;
  const isSigningIn = status === "authorizing" || status === "verifying";
  const { tokens } = account.saved;
  // After a start the status is "verifying" too, for the session of before: nobody wants to lose that.
  const isOlderSession = tokens !== null && !account.flights.completion.isRunning;
  if (account.suppressPrimaryActivation() && (!isSigningIn || isOlderSession)) account.publish();
  if (!isSigningIn || isOlderSession) return account.snapshot();

  account.loginResult?.finish("cancelled");
  if (tokens) {
    account.logout().catch(() => account.publish({ errorCode: "ACCOUNT_STORAGE_UNAVAILABLE" }));
    return account.snapshot();
  }
  account.epoch++;
  account.closeAttempt();
  account.publish({ status: "signed_out", loginExpiresAt: null, errorCode: null });
  return account.snapshot();
}

/** Shows the browser's question once more. */
export async function reopen(account: CindervaultAccount): Promise<DesktopAccountState> {
  account.assertOpen();
  if (account.attempt) await account.deps.openExternal(account.attempt.url);
  return account.snapshot();
}

export function closeAttempt(account: CindervaultAccount): void {
  const { attempt } = account;
  if (!attempt) return;
  attempt.cancelTimeout();
  closeServer(attempt.server);
  account.attempt = null;
}

/** The browser came back with a code. Never fails. */
function finishLogin(
  account: CindervaultAccount,
  code: string,
  attempt: LoginAttempt,
  result: CindervaultLoginResult,
): Promise<void> {
  const isCurrent = () => account.epoch === attempt.epoch;
  return account.flights.completion.run(async () => {
    try {
      await completeLogin(account, code, attempt);
    } catch (failure) {
      // Also while the account is kept still: nobody would say it later.
      if (isCurrent() && !account.closing) {
        const status = account.saved.tokens ? "unverified" : "signed_out";
        account.publish({ status, errorCode: codeOf(failure), loginExpiresAt: null });
      }
    }
    const { keyStatus, status } = account.state;
    const isDone = !account.admissionClosed && status === "signed_in" && keyStatus === "ready";
    result.finish(isCurrent() ? (isDone ? "success" : "error") : "cancelled");
  });
}

/** The user has said no in the browser. */
function denyLogin(account: CindervaultAccount, result: CindervaultLoginResult): void {
  result.finish("cancelled");
  account.publish({ status: "signed_out", errorCode: "ACCOUNT_LOGIN_CANCELLED", loginExpiresAt: null });
}
