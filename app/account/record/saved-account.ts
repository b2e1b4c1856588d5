import { recordOf } from "../../core/record.ts";
import { parseJson } from "../../profile/parse-json.ts";
import { AccountError } from "../account-error.ts";
import type { AccountSource, MediaKind, MediaSource } from "../account-state.ts";
import { requiredId, requiredText } from "../response-checks.ts";

/** One session at the account service. */
export interface AccountTokens {
  readonly accessToken: string;
  readonly refreshToken: string;
  /** When the access token runs out, in milliseconds since 1970. */
  readonly expiresAt: number;
  readonly accountId: string;
  readonly sessionId: string;
}

export function isSameSession(one: AccountTokens, other: AccountTokens): boolean {
  return one.accountId === other.accountId && one.sessionId === other.sessionId;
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
  readonly tokens: AccountTokens | null;
  readonly key: AccountManagedKey | null;
  readonly source: AccountSource;
  readonly selectedAccountId: string | null;
  readonly mediaSources: Readonly<Record<MediaKind, MediaSource>>;
  readonly mediaAccountIds: Readonly<Record<MediaKind, string | null>>;
  /** For the id of each video, the account that has asked for it. */
  readonly videoJobs: Readonly<Record<string, string>>;
  /** Sessions that still have to be ended at the service. Their tokens may be replaced in place. */
  readonly pending: readonly AccountTokens[];
  /** Set by a reset, until a new sign-in takes the place of the lost one. */
  readonly recoveryPending?: boolean;
}

/** What an account begins with, and what stands for a record that cannot be read. */
export function emptySavedAccount(source: AccountSource = "manual"): SavedAccount {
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

const MEDIA_KINDS = ["image", "video"] as const;
const SOURCES: readonly unknown[] = ["manual", "account"];
const MEDIA_SOURCES: readonly unknown[] = ["inherit", ...SOURCES];

export function isAccountSource(value: unknown): value is AccountSource {
  return SOURCES.includes(value);
}

export function isMediaKind(value: unknown): value is MediaKind {
  return value === "image" || value === "video";
}

export function isMediaSource(value: unknown): value is MediaSource {
  return MEDIA_SOURCES.includes(value);
}

/** Reads the record's text. Members that this version doesn't know stay in it. */
export function parseSavedAccount(text: string): SavedAccount {
  const record = recordOf(parseJson(text));
  const invalid = () => new AccountError("ACCOUNT_STORAGE_INVALID");
  if (record?.version !== 1 || !isAccountSource(record.source) || !Array.isArray(record.pending))
    throw invalid();
  const empty = emptySavedAccount();
  const saved = {
    ...record,
    tokens: record.tokens ?? null,
    key: record.key ?? null,
    mediaSources: record.mediaSources ?? empty.mediaSources,
    mediaAccountIds: record.mediaAccountIds ?? empty.mediaAccountIds,
    videoJobs: record.videoJobs ?? empty.videoJobs,
  };
  for (const tokens of [...record.pending, ...(saved.tokens ? [saved.tokens] : [])]) checkTokens(tokens);
  if (saved.key) checkKey(saved.key);
  const sources = recordOf(saved.mediaSources);
  const isSound =
    MEDIA_KINDS.every((kind) => isMediaSource(sources?.[kind])) &&
    recordOf(saved.mediaAccountIds) &&
    recordOf(saved.videoJobs);
  if (!isSound) throw invalid();
  return saved as unknown as SavedAccount;
}

function checkTokens(value: unknown): void {
  const tokens = recordOf(value);
  for (const text of [tokens?.accessToken, tokens?.refreshToken]) requiredText(text);
  for (const id of [tokens?.accountId, tokens?.sessionId]) requiredId(id);
  if (!Number.isFinite(tokens?.expiresAt)) throw new AccountError("ACCOUNT_STORAGE_INVALID");
}

function checkKey(value: unknown): void {
  const key = recordOf(value);
  requiredText(key?.secret);
  requiredId(key?.accountId);
}
