import type { AccountSource, MediaKind, MediaSource } from "./account-state.ts";

/** One session at the account service. */
export interface AccountTokens {
  readonly accessToken: string;
  readonly refreshToken: string;
  /** Of the access token, in milliseconds since 1970. */
  readonly expiresAt: number;
  readonly accountId: string;
  readonly sessionId: string;
}

/** The key with which the account's models are called. It never leaves the shell's own process. */
export interface AccountManagedKey {
  readonly secret: string;
  readonly keyId: string;
  readonly generation: number;
  readonly accountId: string;
}

/** What outlives a restart. On disk it is encrypted. */
export interface SavedAccount {
  readonly version: 1;
  tokens: AccountTokens | null;
  key: AccountManagedKey | null;
  source: AccountSource;
  selectedAccountId: string | null;
  mediaSources: Record<MediaKind, MediaSource>;
  mediaAccountIds: Record<MediaKind, string | null>;
  /** Which account each video was asked for with. */
  videoJobs: Record<string, string>;
  /** Sessions that still have to be ended at the service. Their tokens may be replaced in place. */
  pending: AccountTokens[];
  /** Set by a reset, until a new sign-in takes the place of the lost one. */
  recoveryPending?: boolean;
}

/** What an account begins with. */
export function newSavedAccount(source: AccountSource = "manual"): SavedAccount {
  return {
    version: 1,
    tokens: null,
    key: null,
    source,
    selectedAccountId: null,
    mediaSources: { image: "inherit", video: "inherit" },
    mediaAccountIds: { image: null, video: null },
    videoJobs: {},
    pending: [],
  };
}

/**
 * Stands for a record that cannot be read. The agent's configuration may rely on the account, so that stays the source: a
 * new sign-in brings it back to work.
 */
export function emptySavedAccount(): SavedAccount {
  return newSavedAccount("account");
}
