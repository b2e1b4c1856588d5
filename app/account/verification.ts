/** Keeps the session usable: new tokens before the old ones run out, and a look at the service whether it still holds. */
import { AccountError, codeOf, endsSession } from "./account-error.ts";
import { readLinks } from "./account-links.ts";
import { type AccountProfile, NO_SESSION } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { isSameSession } from "./saved-account.ts";
import { API } from "./service-requests.ts";

/** So long before its end a token is not used any more. */
const EXPIRY_MARGIN_MS = 30_000;
const FRESHNESS_MS = 60_000;

/** Changes the tokens for new ones. */
export async function refreshTokens(account: CindervaultAccount): Promise<void> {
  const { epoch, saved } = account;
  const { tokens } = saved;
  if (!tokens) throw new AccountError("ACCOUNT_LOGIN_REQUIRED");
  // The exchange spends the old tokens: on a disk that takes nothing just now, the session would be lost with them.
  await account.persist().catch(() => {
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  });
  if (account.epoch !== epoch || account.saved.tokens !== tokens)
    throw new AccountError("ACCOUNT_LOGIN_REQUIRED");
  const fresh = await account.exchange({ grant_type: "refresh_token", refresh_token: tokens.refreshToken });
  if (!isSameSession(fresh, tokens)) throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
  if (account.epoch !== epoch || account.saved.tokens !== tokens) {
    const queued = account.saved.pending.find(({ sessionId }) => sessionId === fresh.sessionId);
    if (queued) {
      Object.assign(queued, fresh);
      await account.persist();
    } else {
      await account.revoke(fresh).catch(() => {});
    }
    return;
  }
  saved.tokens = fresh;
  try {
    await account.persist();
  } catch {
    // The old tokens are spent, and the new ones would not outlive this run.
    if (saved.tokens === fresh) await loseSession(account, "ACCOUNT_STORAGE_UNAVAILABLE");
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  }
}

/** Asks the service about the account. Tokens that have run out are changed once. */
export async function resource(
  account: CindervaultAccount,
  path: string,
  method = "GET",
  mayRetry = true,
): Promise<Readonly<Record<string, unknown>>> {
  const current = () => {
    account.assertOpen();
    if (!account.saved.tokens) throw new AccountError("ACCOUNT_LOGIN_REQUIRED");
    return account.saved.tokens;
  };
  if (current().expiresAt <= account.clock.wall() + EXPIRY_MARGIN_MS) await account.refreshTokens();
  const headers = { Authorization: `Bearer ${current().accessToken}` };
  try {
    return await account.json(API + path, { method, headers });
  } catch (error) {
    if (!mayRetry || codeOf(error) !== "ACCOUNT_TOKEN_EXPIRED") throw error;
  }
  current();
  await account.refreshTokens();
  return resource(account, path, method, false);
}

/** Confirms the session, unless that was done a moment ago. Never fails: what it finds shows in the state. */
export async function verify(account: CindervaultAccount, isForced: boolean): Promise<void> {
  const { verification } = account.flights;
  if (!verification.isRunning) {
    if (account.admissionClosed) return;
    if (!account.saved.tokens) return void account.retryRevocations();
    if (!isForced && account.isConfirmed) return;
  }
  await verification.run(() => confirmSession(account));
}

/** Whether the session was found valid a moment ago. */
export function isConfirmed({ clock, state, verifiedAt }: CindervaultAccount): boolean {
  const age = clock.wall() - verifiedAt;
  // The clock may have been set back.
  return state.status === "signed_in" && age >= 0 && age < FRESHNESS_MS;
}

async function confirmSession(account: CindervaultAccount): Promise<void> {
  const { epoch } = account;
  const isCurrent = () => account.epoch === epoch && !account.admissionClosed;
  try {
    const reply = await account.resource("account");
    if (!isCurrent()) return;
    const profile = readProfile(account, reply);
    account.links = {};
    account.links = readLinks(reply.links, account.origin);
    account.verifiedAt = account.clock.wall();
    account.offerPrimaryActivation();
    account.publish({
      status: "signed_in",
      profile,
      errorCode: null,
      ...(!account.lease && { keyStatus: "loading" }),
    });
    await Promise.all([account.refreshWallet(epoch), account.ensureKey(epoch)]);
    if (isCurrent()) await bindRecoveredAccount(account, profile.accountId);
  } catch (error) {
    if (isCurrent()) await endConfirmation(account, error);
  }
  if (!account.admissionClosed) void account.retryRevocations();
}

function readProfile(
  { saved }: CindervaultAccount,
  reply: Readonly<Record<string, unknown>>,
): AccountProfile {
  const { tokens } = saved;
  if (!tokens) throw new AccountError("ACCOUNT_LOGIN_REQUIRED");
  const { accountId, sessionId } = tokens;
  if (reply.account_id !== accountId || reply.session_id !== sessionId) {
    throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
  }
  const textOf = (value: unknown) => (typeof value === "string" ? value : "");
  return {
    accountId,
    sessionId,
    displayName: textOf(reply.display_name),
    maskedPhone: textOf(reply.masked_phone),
  };
}

/** After a reset, the account that signs in first takes the place of the lost one. */
async function bindRecoveredAccount(account: CindervaultAccount, accountId: string): Promise<void> {
  const { saved, state } = account;
  if (!saved.recoveryPending || state.keyStatus !== "ready") return;
  saved.selectedAccountId = accountId;
  saved.recoveryPending = false;
  try {
    await account.persist();
  } catch {
    saved.selectedAccountId = null;
    saved.recoveryPending = true;
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  }
  account.publish();
}

async function endConfirmation(account: CindervaultAccount, error: unknown): Promise<void> {
  if (endsSession(error) || !account.saved.tokens) return loseSession(account, codeOf(error));
  account.invalidate();
  account.publish({ status: "unverified", errorCode: codeOf(error) });
}

/** The session is over, or as good as over: only a new sign-in helps. That shows at once; then it goes to disk. */
async function loseSession(account: CindervaultAccount, errorCode: string): Promise<void> {
  account.invalidate();
  const marker = account.logoutTombstone();
  account.saved.tokens = null;
  account.saved.key = null;
  account.suppressPrimaryActivation();
  account.publish({ ...NO_SESSION, status: "reauth_required", errorCode });
  // Either of the two keeps the session from coming back after a restart.
  await Promise.allSettled([marker, account.persist()]);
}
