/**
 * Ends sessions at the account service that the account has given up. They are saved before the first request, and tried again
 * until the service has ended them.
 */
import { AccountError, codeOf, endsSession } from "../account-error.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { type AccountTokens, isSameSession } from "../record/saved-account.ts";
import { API } from "../service/service-requests.ts";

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

async function endSession({ service }: CindervaultAccount, { accessToken }: AccountTokens): Promise<void> {
  const headers = { Authorization: `Bearer ${accessToken}` };
  await service.json(`${API}session`, { method: "DELETE", headers });
}

async function renew({ record, service }: CindervaultAccount, tokens: AccountTokens): Promise<void> {
  const fresh = await service.exchange({ grant_type: "refresh_token", refresh_token: tokens.refreshToken });
  if (!isSameSession(fresh, tokens)) throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
  record.renewPending(tokens, fresh);
  // The old tokens are spent. If the new ones can't be saved, only this run of the application can still end the session.
  await record.persistPending().catch(() => {});
}

/** Ends the session of a sign-in that came too late, or could not be saved. */
export async function revokeUnacceptedLogin(
  account: CindervaultAccount,
  tokens: AccountTokens,
): Promise<void> {
  account.record.addPending(tokens);
  try {
    await account.record.persistPending();
  } catch {
    account.publish({ errorCode: "ACCOUNT_STORAGE_UNAVAILABLE" });
  }
  account.publish();
  await retryRevocations(account);
}

/** Never fails: what could not be ended stays in the queue. */
export function retryRevocations(account: CindervaultAccount): Promise<void> {
  const { admission, flights, record } = account;
  return flights.revocations.run(async () => {
    // Tokens that arrive after a logout belong to a session in the queue.
    await flights.refresh.settled();
    for (const tokens of record.saved.pending) {
      if (admission.isClosed) return;
      try {
        await revoke(account, tokens);
      } catch (error) {
        if (!endsSession(error)) continue;
      }
      record.removePending(tokens);
      await record.persist().catch(() => {});
      account.publish();
    }
  });
}
