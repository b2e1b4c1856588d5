/** The key with which the account's models are called: fetched from the service, saved, and never shown to anybody. */
import { AccountError, codeOf, endsSession } from "../account-error.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import type { AccountManagedKey } from "../record/saved-account.ts";
import { requiredId, requiredText } from "../response-checks.ts";
import { resource } from "./session-requests.ts";

const APP = "pellowmarsh";

/**
 * Checks the saved key. Gets a new one when there is none, when the service has replaced it, or when `isForced` is set. Fails
 * only when the session is over.
 */
export function ensureKey(account: CindervaultAccount, epoch: number, isForced = false): Promise<void> {
  return account.flights.keyLoad.run(() => loadKey(account, epoch, isForced));
}

async function loadKey(account: CindervaultAccount, epoch: number, isForced: boolean): Promise<void> {
  const { admission, record, session } = account;
  const isCurrent = session.right(epoch);
  if (!isCurrent()) return;
  if (isForced || !record.saved.key) account.publish({ keyStatus: "loading" });
  try {
    const isKept = !isForced && record.saved.key !== null && (await isSavedKeyCurrent(account));
    if (!isCurrent()) return;
    if (!isKept) {
      const reply = await resource(account, "managed-key/credential", "POST");
      if (!isCurrent()) return;
      record.keepKey(readCredential(account, reply));
      await record.persist().catch(() => {
        throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
      });
      if (!isCurrent()) return;
    }
    session.lend();
    account.publish({ keyStatus: "ready", errorCode: null });
  } catch (error) {
    // A check that was broken off says nothing about the key.
    if (!isCurrent() || admission.isClosed) return;
    session.invalidate();
    record.keepKey(null);
    const errorCode = codeOf(error);
    account.publish({
      keyStatus: errorCode === "MANAGED_KEY_DISABLED" ? "disabled" : "unavailable",
      errorCode,
    });
    if (endsSession(error)) throw error;
  }
}

async function isSavedKeyCurrent(account: CindervaultAccount): Promise<boolean> {
  const reply = await resource(account, "managed-key");
  const { key, tokens } = account.record.saved;
  if (reply.account_id !== tokens?.accountId || reply.app_id !== APP) {
    throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
  }
  if (reply.status !== "active") throw new AccountError("MANAGED_KEY_DISABLED");
  return reply.key_id === key?.keyId && reply.generation === key?.generation;
}

function readCredential(
  { record }: CindervaultAccount,
  reply: Readonly<Record<string, unknown>>,
): AccountManagedKey {
  const { account_id: accountId, generation } = reply;
  const isOurs =
    accountId === record.saved.tokens?.accountId && reply.app_id === APP && reply.status === "active";
  if (!isOurs || typeof generation !== "number" || !Number.isInteger(generation)) {
    throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
  }
  return {
    secret: requiredText(reply.secret),
    keyId: requiredId(reply.key_id),
    generation,
    accountId: requiredId(accountId),
  };
}
