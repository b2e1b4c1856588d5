/**
 * Ends sessions at the account service that the account has given up. They are saved before anybody is asked, and tried
 * again until the service has ended them.
 */
import { AccountError, codeOf, endsSession } from "./account-error.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { type AccountTokens, isSameSession } from "./saved-account.ts";
import { API } from "./service-requests.ts";

export async function revoke(account: CindervaultAccount, tokens: AccountTokens): Promise<void> {
  const isFresh = tokens.expiresAt > account.clock.wall();
  if (!isFresh) await renew(account, tokens);
  try {
    await endSession(account, tokens);
  } catch (error) {
    // The clock may have been wrong when the tokens came.
    if (!isFresh || codeOf(error) !== "ACCOUNT_TOKEN_EXPIRED") throw error;
    await renew(account, tokens);
    await endSession(account, tokens);
  }
}

async function endSession(account: CindervaultAccount, { accessToken }: AccountTokens): Promise<void> {
  const headers = { Authorization: `Bearer ${accessToken}` };
  await account.json(`${API}session`, { method: "DELETE", headers });
}

async function renew(account: CindervaultAccount, tokens: AccountTokens): Promise<void> {
  const fresh = await account.exchange({ grant_type: "refresh_token", refresh_token: tokens.refreshToken });
  if (!isSameSession(fresh, tokens)) throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
  // The old ones are spent: whoever holds this set has to get the new ones.
  Object.assign(tokens, fresh);
  await account.persist();
}

/** The session of a sign-in that came too late, or could not be saved. */
export async function revokeUnacceptedLogin(
  account: CindervaultAccount,
  tokens: AccountTokens,
): Promise<void> {
  const { pending } = account.saved;
  if (!pending.some(({ sessionId }) => sessionId === tokens.sessionId)) pending.push(tokens);
  account.revocationPersistencePending = true;
  try {
    await account.persist();
    account.revocationPersistencePending = false;
  } catch {
    account.publish({ errorCode: "ACCOUNT_STORAGE_UNAVAILABLE" });
  }
  account.publish();
  await account.retryRevocations();
}

/** Never fails: what could not be ended stays in the queue. */
export async function drainRevocations(account: CindervaultAccount): Promise<void> {
  // Tokens that arrive after a logout belong to a session in the queue.
  await account.flights.refresh.settled();
  for (const tokens of [...account.saved.pending]) {
    if (account.admissionClosed) return;
    try {
      await account.revoke(tokens);
    } catch (error) {
      if (!endsSession(error)) continue;
    }
    const { saved } = account;
    saved.pending = saved.pending.filter((queued) => queued !== tokens);
    await account.persist().catch(() => {});
    account.publish();
  }
}
