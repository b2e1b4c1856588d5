/** Asks the account service in the name of the session, with tokens that are changed for new ones before they run out. */
import { AccountError, codeOf } from "../account-error.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { isSameSession } from "../record/saved-account.ts";
import { API } from "../service/service-requests.ts";
import { revoke } from "./revocation.ts";
import { loseSession } from "./session-end.ts";

/** A token is not used any more when it runs out within this time. */
const EXPIRY_MARGIN_MS = 30_000;

/**
 * Sends a request for the session. When the service says that its tokens have run out, they are changed, and it is sent once
 * more.
 */
export async function resource(
  account: CindervaultAccount,
  path: string,
  method = "GET",
  mayRetry = true,
): Promise<Readonly<Record<string, unknown>>> {
  const { admission, clock, record, service } = account;
  const current = () => {
    admission.assertOpen();
    if (!record.saved.tokens) throw new AccountError("ACCOUNT_LOGIN_REQUIRED");
    return record.saved.tokens;
  };
  if (current().expiresAt <= clock.wall() + EXPIRY_MARGIN_MS) await refreshTokens(account);
  const headers = { Authorization: `Bearer ${current().accessToken}` };
  try {
    return await service.json(API + path, { method, headers });
  } catch (error) {
    if (!mayRetry || codeOf(error) !== "ACCOUNT_TOKEN_EXPIRED") throw error;
  }
  current();
  await refreshTokens(account);
  return resource(account, path, method, false);
}

/** Changes the tokens for new ones. */
export function refreshTokens(account: CindervaultAccount): Promise<void> {
  return account.flights.refresh.run(() => changeTokens(account));
}

async function changeTokens(account: CindervaultAccount): Promise<void> {
  const { record, service, session } = account;
  const { epoch } = session;
  const { tokens } = record.saved;
  if (!tokens) throw new AccountError("ACCOUNT_LOGIN_REQUIRED");
  const isCurrent = () => session.epoch === epoch && record.saved.tokens === tokens;
  // The exchange spends the old tokens: on a disk that takes nothing just now, the session would be lost with them.
  await record.persist().catch(() => {
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  });
  if (!isCurrent()) throw new AccountError("ACCOUNT_LOGIN_REQUIRED");
  const fresh = await service.exchange({ grant_type: "refresh_token", refresh_token: tokens.refreshToken });
  if (!isSameSession(fresh, tokens)) throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
  if (!isCurrent()) {
    const queued = record.saved.pending.find(({ sessionId }) => sessionId === fresh.sessionId);
    if (queued) {
      record.renewPending(queued, fresh);
      await record.persist();
    } else {
      await revoke(account, fresh).catch(() => {});
    }
    return;
  }
  record.keepTokens(fresh);
  try {
    await record.persist();
  } catch {
    // The old tokens are spent, and the new ones would not outlive this run.
    if (record.saved.tokens === fresh) await loseSession(account, "ACCOUNT_STORAGE_UNAVAILABLE");
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  }
}
