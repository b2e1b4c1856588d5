/**
 * Ends sessions at the account service that the account has given up. They are saved before anybody is asked, and tried
 * again until the service has ended them.
 */
import { AccountError, endsSession } from "./account-error.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { type AccountTokens, isSameSession } from "./saved-account.ts";
import { API } from "./service-requests.ts";

export async function revoke(account: CindervaultAccount, tokens: AccountTokens): Promise<void> {
  if (tokens.expiresAt <= account.clock.wall()) {
    const fresh = await account.exchange({
      grant_type: "refresh_token",
      refresh_token: tokens.refreshToken,
    });
    if (!isSameSession(fresh, tokens)) throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
    // The old ones are spent: whoever holds this set has to get the new ones.
    Object.assign(tokens, fresh);
    await account.persist();
  }
  const headers = { Authorization: `Bearer ${tokens.accessToken}` };
  await account.json(`${API}session`, { method: "DELETE", headers });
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
