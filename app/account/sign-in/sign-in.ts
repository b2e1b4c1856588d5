/** From the wish to sign in to a session that is saved. The user decides in their browser. */
import { createHash, randomBytes } from "node:crypto";
import { AccountError, codeOf } from "../account-error.ts";
import { type DesktopAccountState, NO_SESSION } from "../account-state.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { canRecoverAccountStorage } from "../record/local-account-secrets.ts";
import type { AccountTokens } from "../record/saved-account.ts";
import { CLIENT, SCOPES } from "../service/service-requests.ts";
import { initialize } from "../session/restore.ts";
import { revokeUnacceptedLogin } from "../session/revocation.ts";
import { logout } from "../session/session-end.ts";
import { startPolling, verify } from "../session/verification.ts";
import { CALLBACK_PATH, closeServer, type LoginAttempt } from "./browser-sign-in.ts";
import type { CindervaultLoginResult } from "./login-result.ts";

/** The browser's question may stand this long. */
const AUTHORIZATION_MS = 300_000;

function randomToken(): string {
  return randomBytes(32).toString("base64url");
}

/** Signs in at the user's request. When the stored record is lost, the user is first asked whether to set it aside. */
export function requestAccountLogin(
  account: CindervaultAccount,
  confirmReset: () => Promise<boolean>,
): Promise<DesktopAccountState> {
  return account.loginRequest.run(async () => {
    await initialize(account);
    const { errorCode, status } = account.state;
    if (status !== "storage_unavailable" || !canRecoverAccountStorage(errorCode)) return login(account);
    return (await confirmReset()) ? recoverLogin(account) : account.snapshot();
  });
}

export function login(account: CindervaultAccount): Promise<DesktopAccountState> {
  return account.flights.login.run(() => startLogin(account));
}

async function startLogin(account: CindervaultAccount): Promise<DesktopAccountState> {
  const { admission, choice, clock, record, service, session, signIn } = account;
  // A user who chooses their own models while the browser is open wants no offer afterwards.
  const { offerVersion } = choice;
  await initialize(account);
  admission.assertOpen();
  assertStorage(account);
  if (signIn.attempt) return account.snapshot();
  await waitForEarlierSession(account);
  admission.assertOpen();
  if (account.state.status === "verifying") throw new AccountError("ACCOUNT_LOGIN_IN_PROGRESS");
  if (record.saved.tokens) throw new AccountError("ACCOUNT_LOGOUT_REQUIRED");

  choice.beginSignIn();
  signIn.closeResult();
  const installationId = await record.installation();
  admission.assertOpen();

  const epoch = session.beginEpoch();
  const { port, server } = await signIn.listen((code, answered, result) =>
    code ? finishLogin(account, code, answered, result) : denyLogin(account, result),
  );
  if (admission.isClosed || session.epoch !== epoch) {
    closeServer(server);
    admission.assertOpen();
    // The user has signed out meanwhile.
    return account.snapshot();
  }
  const attempt: LoginAttempt = {
    ...questionFor(service.origin, port, installationId),
    server,
    cancelTimeout: clock.after(AUTHORIZATION_MS, () => timeOut(account)),
    epoch,
    offerVersion,
  };
  signIn.begin(attempt);
  const loginExpiresAt = clock.wall() + AUTHORIZATION_MS;
  account.publish({ status: "authorizing", errorCode: null, loginExpiresAt });
  try {
    await account.deps.openExternal(attempt.url);
  } catch {
    if (signIn.attempt === attempt) account.publish({ errorCode: "ACCOUNT_BROWSER_UNAVAILABLE" });
  }
  return account.snapshot();
}

/** What the browser is sent to, and what its answer is checked with. */
function questionFor(
  origin: string,
  port: number,
  installationId: string,
): Pick<LoginAttempt, "redirect" | "state" | "url" | "verifier"> {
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
  return { state, verifier, redirect, url: `${origin}/api/oauth/authorize?${query}` };
}

function assertStorage({ deps, state }: CindervaultAccount): void {
  try {
    if (state.status === "storage_unavailable") throw new Error("The stored record is unread.");
    deps.secrets.assertAvailable();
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
  cancel(account).then(tell, () => {});
}

/** The reset: sets aside a record that cannot be read, and signs in anew. Only after the user has agreed to it. */
function recoverLogin(account: CindervaultAccount): Promise<DesktopAccountState> {
  const { admission, choice, flights, record, session } = account;
  return flights.recovery.run(async () => {
    await initialize(account);
    await record.waitForWrites();
    admission.assertOpen();
    const { errorCode, status } = account.state;
    if (status !== "storage_unavailable" || !canRecoverAccountStorage(errorCode)) {
      throw new AccountError("ACCOUNT_RECOVERY_UNAVAILABLE");
    }
    record.reset();
    choice.overrule();
    session.end();
    account.publish({
      ...NO_SESSION,
      status: "signed_out",
      errorCode: null,
      walletErrorCode: null,
      loginExpiresAt: null,
    });
    startPolling(account);
    return login(account);
  });
}

/** Turns the browser's answer into a session. */
async function completeLogin(
  account: CindervaultAccount,
  code: string,
  attempt: LoginAttempt,
): Promise<void> {
  const { admission, choice, record, service, session } = account;
  const isCurrent = () => session.epoch === attempt.epoch;
  account.publish({ status: "verifying", loginExpiresAt: null });
  const tokens = await service.exchange({
    grant_type: "authorization_code",
    code,
    redirect_uri: attempt.redirect,
    code_verifier: attempt.verifier,
  });
  // A late answer must not sign in a user who has cancelled meanwhile.
  if (!isCurrent()) return revokeUnacceptedLogin(account, tokens);
  record.keepTokens(tokens);
  try {
    await record.persist(isCurrent);
  } catch {
    await abandonTokens(account, tokens);
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  }
  if (!isCurrent()) return;
  choice.prepareOffer(tokens, attempt);
  if (!admission.isClosed) await verify(account, true);
}

async function abandonTokens(account: CindervaultAccount, tokens: AccountTokens): Promise<void> {
  const { record } = account;
  if (record.saved.tokens === tokens) record.keepTokens(null);
  await record.markLogout().catch(() => {});
  await revokeUnacceptedLogin(account, tokens);
}

/** The user has changed their mind. */
export async function cancel(account: CindervaultAccount): Promise<DesktopAccountState> {
  const { admission, choice, flights, record, session, signIn } = account;
  admission.assertOpen();
  const { status } = account.state;
  const isSigningIn = status === "authorizing" || status === "verifying";
  const { tokens } = record.saved;
  // After a start the status is "verifying" too, for the session of before. Cancelling must not end that one.
  const isOlderSession = tokens !== null && !flights.completion.isRunning;
  if (choice.withdrawOffer() && (!isSigningIn || isOlderSession)) account.publish();
  if (!isSigningIn || isOlderSession) return account.snapshot();

  signIn.finish("cancelled");
  if (tokens) {
    logout(account).catch(() => account.publish({ errorCode: "ACCOUNT_STORAGE_UNAVAILABLE" }));
    return account.snapshot();
  }
  session.beginEpoch();
  signIn.closeAttempt();
  account.publish({ status: "signed_out", loginExpiresAt: null, errorCode: null });
  return account.snapshot();
}

/** Shows the browser's question once more. */
export async function reopen(account: CindervaultAccount): Promise<DesktopAccountState> {
  account.admission.assertOpen();
  const { attempt } = account.signIn;
  if (attempt) await account.deps.openExternal(attempt.url);
  return account.snapshot();
}

/** The browser came back with a code. Never fails. */
function finishLogin(
  account: CindervaultAccount,
  code: string,
  attempt: LoginAttempt,
  result: CindervaultLoginResult,
): Promise<void> {
  const { admission, flights, record, session } = account;
  const isCurrent = () => session.epoch === attempt.epoch;
  return flights.completion.run(async () => {
    try {
      await completeLogin(account, code, attempt);
    } catch (failure) {
      // Published also while the account is kept still: the user would not hear of it later.
      if (isCurrent() && !admission.isEnded) {
        const status = record.saved.tokens ? "unverified" : "signed_out";
        account.publish({ status, errorCode: codeOf(failure), loginExpiresAt: null });
      }
    }
    const isDone = !admission.isClosed && account.hasModels;
    result.finish(isCurrent() ? (isDone ? "success" : "error") : "cancelled");
  });
}

/** The user has said no in the browser. */
function denyLogin(account: CindervaultAccount, result: CindervaultLoginResult): void {
  result.finish("cancelled");
  account.publish({ status: "signed_out", errorCode: "ACCOUNT_LOGIN_CANCELLED", loginExpiresAt: null });
}
