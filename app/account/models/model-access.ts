/** Lends the account's models to the gateway, through the proxy that alone gets the key, and to the user's test. */
import { equalToken } from "../../core/equal-token.ts";
import { AccountError } from "../account-error.ts";
import type { DesktopAccountState } from "../account-state.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { ensureKey } from "../session/managed-key.ts";
import { initialize } from "../session/restore.ts";
import { isConfirmed, verify } from "../session/verification.ts";
import type { AccountRuntimeState, ProxiedAccount } from "./cindervault-model-proxy.ts";
import { isVideoJobId } from "./model-routes.ts";

/** What the model proxy gets of the account. None of it is for pages. */
export function proxiedAccount(account: CindervaultAccount): ProxiedAccount {
  return {
    origin: account.service.origin,
    runtimeState: () => runtimeState(account),
    modelCredential: (lease) => modelCredential(account, lease),
    recordVideoJob: (id, lease) => recordVideoJob(account, id, lease),
    ownsVideoJob: (id) => ownsVideoJob(account, id),
    modelKeyRejected: (secret) => modelKeyRejected(account, secret),
  };
}

/** Never waits for the account service. */
export async function runtimeState(account: CindervaultAccount): Promise<AccountRuntimeState> {
  await initialize(account);
  account.admission.assertOpen();
  if (account.state.status !== "storage_unavailable") void verify(account);
  const { saved } = account.record;
  const { lease } = account.session;
  return {
    revision: account.state.revision,
    source: saved.source,
    selectedAccountId: saved.selectedAccountId,
    accountId: saved.tokens?.accountId ?? null,
    // After a pause the key is known again a moment before its lease is made.
    ready: account.hasModels && lease !== "",
    credential: lease,
    origin: account.service.origin,
    mediaSources: { ...saved.mediaSources },
    mediaAccountIds: { ...saved.mediaAccountIds },
  };
}

/** Gives the managed key for the lease. */
export async function modelCredential(account: CindervaultAccount, lease: string): Promise<string> {
  const { admission, record, session } = account;
  admission.assertOpen();
  // Whenever the user comes back, a confirmation runs though none is due. No request has to wait for that one.
  if (!isConfirmed(account) || !account.hasModels) await verify(account);
  admission.assertOpen();
  const { key, tokens } = record.saved;
  const isOurs = equalToken(lease, session.lease) && key !== null && key.accountId === tokens?.accountId;
  if (!isOurs || !account.hasModels) throw new AccountError("ACCOUNT_MODEL_UNAVAILABLE");
  return key.secret;
}

/** Remembers for good which account a video belongs to. */
async function recordVideoJob(account: CindervaultAccount, id: unknown, lease: string): Promise<void> {
  const { admission, record, session } = account;
  admission.assertOpen();
  const { tokens } = record.saved;
  if (!isVideoJobId(id) || !equalToken(lease, session.lease) || !tokens) {
    throw new AccountError("ACCOUNT_VIDEO_UNAVAILABLE");
  }
  record.addVideoJob(id, tokens.accountId);
  await record.persist();
}

function ownsVideoJob({ record }: CindervaultAccount, id: string): boolean {
  const { tokens, videoJobs } = record.saved;
  return tokens !== null && Object.hasOwn(videoJobs, id) && videoJobs[id] === tokens.accountId;
}

/** Asks for the list of models, as the gateway would. */
export async function testModel(account: CindervaultAccount): Promise<DesktopAccountState> {
  account.admission.assertOpen();
  await verify(account, true);
  const secret = await modelCredential(account, account.session.lease);
  const headers = { Authorization: `Bearer ${secret}` };
  const { status } = await account.service
    .send("/v1/models", { headers, ignoresBody: true })
    .catch(() => ({ status: 0 }));
  if (status === 401) await modelKeyRejected(account, secret);
  if (status < 200 || status > 299) throw new AccountError("ACCOUNT_MODEL_TEST_FAILED");
  return account.snapshot();
}

/** Gets a new key, whatever the matter was with the old one. */
export async function retryKey(account: CindervaultAccount): Promise<DesktopAccountState> {
  account.admission.assertOpen();
  await verify(account, true);
  account.admission.assertOpen();
  await replaceKey(account);
  return account.snapshot();
}

/**
 * The service has refused this key. One that has been replaced meanwhile needs no repair: another new key would end the one
 * that other requests have just begun to use, and each of them would ask for the next.
 */
export async function modelKeyRejected(account: CindervaultAccount, secret: string): Promise<void> {
  if (account.record.saved.key?.secret === secret) await replaceKey(account);
}

/** Never fails: the state tells how it went. */
async function replaceKey(account: CindervaultAccount): Promise<void> {
  if (account.admission.isClosed || account.state.status !== "signed_in") return;
  try {
    await ensureKey(account, account.session.epoch, true);
  } catch {
    // The session is over. The confirmation finds out by itself, and ends it properly.
    void verify(account, true);
  }
}
