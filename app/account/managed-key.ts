/** The key with which the account's models are called: fetched from the service, saved, and never shown to anybody. */
import { AccountError, codeOf, endsSession } from "./account-error.ts";
import type { DesktopAccountState } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { newModelLease } from "./model-access.ts";
import { requiredId, requiredText } from "./response-checks.ts";
import type { AccountManagedKey } from "./saved-account.ts";
import { send } from "./service-requests.ts";
import { sessionRight } from "./session-right.ts";

const APP = "pellowmarsh";

/** Checks the saved key, or gets one when there is none, it has been replaced, or that is forced. Fails only when the session is over. */
export async function loadKey(account: CindervaultAccount, epoch: number, isForced: boolean): Promise<void> {
  const isCurrent = sessionRight(account, epoch);
  if (!isCurrent()) return;
  if (isForced || !account.saved.key) account.publish({ keyStatus: "loading" });
  try {
    const isKept = !isForced && account.saved.key !== null && (await isSavedKeyCurrent(account));
    if (!isCurrent()) return;
    if (!isKept) {
      const reply = await account.resource("managed-key/credential", "POST");
      if (!isCurrent()) return;
      account.saved.key = readCredential(account, reply);
      await account.persist().catch(() => {
        throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
      });
      if (!isCurrent()) return;
    }
    account.lease ||= newModelLease();
    account.publish({ keyStatus: "ready", errorCode: null });
  } catch (error) {
    // A check that was broken off says nothing about the key.
    if (!isCurrent() || account.admissionClosed) return;
    account.invalidate();
    account.saved.key = null;
    const errorCode = codeOf(error);
    account.publish({
      keyStatus: errorCode === "MANAGED_KEY_DISABLED" ? "disabled" : "unavailable",
      errorCode,
    });
    if (endsSession(error)) throw error;
  }
}

async function isSavedKeyCurrent(account: CindervaultAccount): Promise<boolean> {
  const reply = await account.resource("managed-key");
  const { key, tokens } = account.saved;
  if (reply.account_id !== tokens?.accountId || reply.app_id !== APP) {
    throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
  }
  if (reply.status !== "active") throw new AccountError("MANAGED_KEY_DISABLED");
  return reply.key_id === key?.keyId && reply.generation === key?.generation;
}

function readCredential(
  { saved }: CindervaultAccount,
  reply: Readonly<Record<string, unknown>>,
): AccountManagedKey {
  const { account_id: accountId, generation } = reply;
  const isOurs = accountId === saved.tokens?.accountId && reply.app_id === APP && reply.status === "active";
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

/** Asks for the list of models, as the gateway would. */
export async function testModel(account: CindervaultAccount): Promise<DesktopAccountState> {
  account.assertOpen();
  await account.verify(true);
  const secret = await account.modelCredential(account.lease);
  const headers = { Authorization: `Bearer ${secret}` };
  const { status } = await send(account, "/v1/models", { headers, ignoresBody: true }).catch(() => ({
    status: 0,
  }));
  if (status === 401) await account.modelKeyRejected(secret);
  if (status < 200 || status > 299) throw new AccountError("ACCOUNT_MODEL_TEST_FAILED");
  return account.snapshot();
}

/** Gets a new key, whatever the matter was with the old one. */
export async function retryKey(account: CindervaultAccount): Promise<DesktopAccountState> {
  account.assertOpen();
  await account.verify(true);
  account.assertOpen();
  await replaceKey(account);
  return account.snapshot();
}

/**
 * The service has refused this key. One that has been replaced meanwhile needs no repair: another new key would end the one
 * that other requests have just begun to use, and each of them would ask for the next.
 */
export async function modelKeyRejected(account: CindervaultAccount, secret: string): Promise<void> {
  if (account.saved.key?.secret === secret) await replaceKey(account);
}

/** Never fails: the state tells how it went. */
async function replaceKey(account: CindervaultAccount): Promise<void> {
  if (account.admissionClosed || account.state.status !== "signed_in") return;
  try {
    await account.ensureKey(account.epoch, true);
  } catch {
    // The session is over. The confirmation finds out by itself, and ends it properly.
    void account.verify(true);
  }
}
