/** What the model proxy may know and use of the account. None of it is for pages. */
import { randomBytes } from "node:crypto";
import { equalToken } from "../core/equal-token.ts";
import { AccountError } from "./account-error.ts";
import type { AccountSource, MediaKind, MediaSource } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";

/** How the account stands, as the gateway reads it. The order of the members is that of the JSON text. */
export interface AccountRuntimeState {
  /** That of the state which pages see. */
  readonly revision: number;
  readonly source: AccountSource;
  readonly selectedAccountId: string | null;
  readonly accountId: string | null;
  /** Whether a model can be called with `credential` now. */
  readonly ready: boolean;
  /** The lease that stands for the managed key outside this process; empty when there is none. */
  readonly credential: string;
  readonly origin: string;
  readonly mediaSources: Readonly<Record<MediaKind, MediaSource>>;
  readonly mediaAccountIds: Readonly<Record<MediaKind, string | null>>;
}

const VIDEO_JOB_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;

export function isVideoJobId(value: unknown): value is string {
  return typeof value === "string" && VIDEO_JOB_ID.test(value);
}

/** A lease is worth nothing outside this run of the application. */
export function newModelLease(): string {
  return `pm_local_${randomBytes(32).toString("base64url")}`;
}

/** Never waits for the account service. */
export async function runtimeState(account: CindervaultAccount): Promise<AccountRuntimeState> {
  await account.initialize();
  account.assertOpen();
  if (account.state.status !== "storage_unavailable") void account.verify();
  const { lease, saved, state } = account;
  return {
    revision: state.revision,
    source: saved.source,
    selectedAccountId: saved.selectedAccountId,
    accountId: saved.tokens?.accountId ?? null,
    // After a pause the key is known again a moment before its lease is made.
    ready: isReady(account) && lease !== "",
    credential: lease,
    origin: account.origin,
    mediaSources: { ...saved.mediaSources },
    mediaAccountIds: { ...saved.mediaAccountIds },
  };
}

/** Gives the managed key for the lease. */
export async function modelCredential(account: CindervaultAccount, lease: string): Promise<string> {
  account.assertOpen();
  // Whenever the user comes back, a confirmation runs though none is due. No request has to wait for that one.
  if (!account.isConfirmed || !isReady(account)) await account.verify();
  account.assertOpen();
  const { key, tokens } = account.saved;
  const isOurs = equalToken(lease, account.lease) && key !== null && key.accountId === tokens?.accountId;
  if (!isOurs || !isReady(account)) throw new AccountError("ACCOUNT_MODEL_UNAVAILABLE");
  return key.secret;
}

/** Remembers for good which account a video belongs to. */
export async function recordVideoJob(account: CindervaultAccount, id: unknown, lease: string): Promise<void> {
  account.assertOpen();
  const { tokens, videoJobs } = account.saved;
  if (!isVideoJobId(id) || !equalToken(lease, account.lease) || !tokens) {
    throw new AccountError("ACCOUNT_VIDEO_UNAVAILABLE");
  }
  videoJobs[id] = tokens.accountId;
  await account.persist();
}

export function ownsVideoJob({ saved }: CindervaultAccount, id: string): boolean {
  return (
    saved.tokens !== null &&
    Object.hasOwn(saved.videoJobs, id) &&
    saved.videoJobs[id] === saved.tokens.accountId
  );
}

function isReady({ state }: CindervaultAccount): boolean {
  return state.status === "signed_in" && state.keyStatus === "ready";
}
