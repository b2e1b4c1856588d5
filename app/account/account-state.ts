/** What pages see of the account. They read this file too. */

/**
 * - `authorizing`: the browser shows the service's question
 * - `verifying`: there are tokens, or soon will be, but the service has not confirmed the session yet
 * - `unverified`: the last check failed, but not because the session is over
 * - `reauth_required`: the session is over
 * - `storage_unavailable`: what is stored cannot be read; `errorCode` says why
 */
type AccountStatus =
  | "signed_out"
  | "authorizing"
  | "verifying"
  | "signed_in"
  | "unverified"
  | "reauth_required"
  | "storage_unavailable";

/** Whose models the agent uses: those of the user's own provider, or those of the account. */
export type AccountSource = "manual" | "account";

export type MediaKind = "image" | "video";

/** The same for pictures and videos. With "inherit", they follow the choice for everything else. */
export type MediaSource = "inherit" | AccountSource;

export interface AccountProfile {
  readonly accountId: string;
  readonly sessionId: string;
  /** Empty when the service names none. So is `maskedPhone`. */
  readonly displayName: string;
  readonly maskedPhone: string;
}

export interface AccountWallet {
  readonly currency: string;
  /** Decimal texts; the service may send more than these. */
  readonly balances: Readonly<Record<"available" | "recharge" | "bonus" | "debt" | "frozen", string>>;
  readonly asOf: string;
}

/** The offer, after a sign-in, to use the account's models from now on. */
export interface AccountPrimaryActivation {
  readonly id: string;
  readonly accountId: string;
  readonly sessionId: string;
}

export interface DesktopAccountState {
  /** Grows by one with every change. */
  readonly revision: number;
  readonly status: AccountStatus;
  readonly profile: AccountProfile | null;
  readonly wallet: AccountWallet | null;
  /** "stale": the wallet is an older one, because a newer one did not come. */
  readonly walletStatus: "idle" | "loading" | "ready" | "stale" | "error";
  /** Whether the account's models can be used. */
  readonly keyStatus: "missing" | "loading" | "ready" | "disabled" | "unavailable";
  readonly errorCode: string | null;
  readonly walletErrorCode: string | null;
  readonly source: AccountSource;
  /** The account that "account" was chosen for. */
  readonly selectedAccountId: string | null;
  readonly mediaSources: Readonly<Record<MediaKind, MediaSource>>;
  /** A session that was given up still has to be ended at the service. */
  readonly pendingRevocation: boolean;
  /** When the browser's question runs out, in milliseconds since 1970. */
  readonly loginExpiresAt: number | null;
  readonly primaryActivation?: AccountPrimaryActivation | null;
}

/** What is left of the state when a session has gone. */
export const NO_SESSION = {
  profile: null,
  wallet: null,
  walletStatus: "idle",
  keyStatus: "missing",
} as const;
