/** Asks the service whether the session still holds, and what the account has there. */
import { AccountError, codeOf, endsSession } from "../account-error.ts";
import type { AccountProfile } from "../account-state.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { ensureKey } from "./managed-key.ts";
import { retryRevocations } from "./revocation.ts";
import { loseSession } from "./session-end.ts";
import { resource } from "./session-requests.ts";
import { refreshWallet } from "./wallet.ts";

/**
 * One minute, counted from the start of one check to the start of the next, however long the check
 * takes.
 */
const POLL_MS = 60_000;

/** Tries the session now, and again from time to time. */
export function startPolling(account: CindervaultAccount): void {
  // A stop function that is already set means that a timer is running; a second start would double
  // the polling.
  if (account.admission.isEnded || account.stopPolling) return;
  const tick = () => {
    // Set anew at each tick, so that `stopPolling` cancels the timer that is waiting now and not
    // one that has fired.
    account.stopPolling = account.clock.after(POLL_MS, tick);
    void verify(account);
  };
  tick();
}

/** Confirms the session, unless that was done a moment ago. Never fails: what it finds shows in the state. */
export async function verify(account: CindervaultAccount, isForced = false): Promise<void> {
  const { verification } = account.flights;
  // The conditions hold only for starting a check. While one runs, every caller goes on to `run`
  // below and waits for it, forced or not.
  if (!verification.isRunning) {
    if (account.admission.isClosed) return;
    // Without tokens there is nothing to confirm, but sessions that were left may still have to be
    // ended at the service.
    if (!account.record.saved.tokens) return void retryRevocations(account);
    if (!isForced && isConfirmed(account)) return;
  }
  await verification.run(() => confirmSession(account));
}

/** Whether the session was found valid a moment ago. */
export function isConfirmed({ session, state }: CindervaultAccount): boolean {
  return state.status === "signed_in" && session.isFresh;
}

/**
 * Asks for the account first, because wallet and key are of use only once the reply has proved to
 * belong to this session. After each wait the epoch is compared: when a logout or a new sign-in
 * has moved it on, the result is dropped, be it a reply or an error.
 */
async function confirmSession(account: CindervaultAccount): Promise<void> {
  const { admission, choice, record, session } = account;
  const { epoch } = session;
  const isCurrent = () => session.epoch === epoch && !admission.isClosed;
  try {
    const reply = await resource(account, "account");
    if (!isCurrent()) return;
    // Comes before `confirm`, so that a reply with foreign ids throws before anything of it is
    // taken over.
    const profile = readProfile(account, reply);
    session.confirm(reply.links);
    choice.makeOffer(epoch, record.saved.tokens);
    // The key shows as "loading" only when there is no lease. With one, the present key status
    // stands while the key is checked.
    account.publish({
      status: "signed_in",
      profile,
      errorCode: null,
      ...(!session.lease && { keyStatus: "loading" }),
    });
    // Both run side by side. `Promise.all` fails with the first error and doesn't stop the other,
    // which may end after this check and has the epoch to tell that it is late.
    await Promise.all([refreshWallet(account, epoch), ensureKey(account, epoch)]);
    if (isCurrent()) await bindRecoveredAccount(account, profile.accountId);
  } catch (error) {
    if (isCurrent()) await endConfirmation(account, error);
  }
  if (!admission.isClosed) void retryRevocations(account);
}

function readProfile(
  { record }: CindervaultAccount,
  reply: Readonly<Record<string, unknown>>,
): AccountProfile {
  // Read after the request, which may have changed the tokens. Wrong ids fail the check, while a
  // missing name or phone only becomes an empty text.
  const { tokens } = record.saved;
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
  const { record, state } = account;
  // Without a usable key the mark stays, and a later check tries again.
  if (!record.saved.recoveryPending || state.keyStatus !== "ready") return;
  record.chooseSource({ selectedAccountId: accountId, recoveryPending: false });
  try {
    await record.persist();
  } catch {
    // Puts the choice in memory back to what it was, so that the next check binds again. The error
    // makes the session "unverified", not lost.
    record.chooseSource({ selectedAccountId: null, recoveryPending: true });
    throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  }
  account.publish();
}

async function endConfirmation(account: CindervaultAccount, error: unknown): Promise<void> {
  // Tokens that are gone from the record end the session whatever the error was. Other failures,
  // such as a 502, keep them for the next check.
  if (endsSession(error) || !account.record.saved.tokens) return loseSession(account, codeOf(error));
  account.session.invalidate();
  account.publish({ status: "unverified", errorCode: codeOf(error) });
}
