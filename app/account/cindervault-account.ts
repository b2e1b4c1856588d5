import { systemClock } from "../core/clock.ts";
import { AccountError } from "./account-error.ts";
import { accountOrigin } from "./account-origin.ts";
import type { AccountSource, DesktopAccountState, MediaKind, MediaSource } from "./account-state.ts";
import * as models from "./model-access.ts";
import { newSavedAccount, type SavedAccount } from "./saved-account.ts";

export interface CindervaultAccountOptions {
  /** Where everything about this account is kept. */
  readonly directory: string;
  readonly origin: string;
  /** Hears a copy of every published state. */
  onState(state: DesktopAccountState): void;
  /** Called whenever the lease ends: nothing that was begun with it may go on. */
  onInvalidate(): void;
}

const SIGNED_OUT: DesktopAccountState = {
  revision: 0,
  status: "signed_out",
  profile: null,
  wallet: null,
  walletStatus: "idle",
  keyStatus: "missing",
  errorCode: null,
  walletErrorCode: null,
  source: "manual",
  selectedAccountId: null,
  mediaSources: { image: "inherit", video: "inherit" },
  pendingRevocation: false,
  loginExpiresAt: null,
};

/** What a publication can change; the rest follows from the saved record. */
export type AccountChange = Partial<
  Omit<
    DesktopAccountState,
    "revision" | "source" | "selectedAccountId" | "mediaSources" | "pendingRevocation" | "primaryActivation"
  >
>;

/**
 * The one owner of the account's tokens and of its managed key, for one profile and one account service.
 *
 * The class holds the state. What happens to it is written down by topic, one file each, in functions that take the account;
 * the methods here only lead there. Topics reach each other through these methods, never by import.
 */
export class CindervaultAccount {
  readonly deps: CindervaultAccountOptions;
  readonly origin: string;
  readonly clock = systemClock;
  saved: SavedAccount = newSavedAccount();
  state: DesktopAccountState = SIGNED_OUT;
  /** Grows when a sign-in begins or a session is given up: work that began under an older value has lost its right. */
  epoch = 0;
  /** Set for good by `close`. */
  closing = false;
  /** Who keeps the account still for now. */
  readonly maintenancePauses = new Set<symbol>();
  /** When the session was last found valid, in milliseconds since 1970; 0 when that says nothing any more. */
  verifiedAt = 0;
  /** Stands for the managed key outside this process; empty when no model may be called. */
  lease = "";

  constructor(deps: CindervaultAccountOptions) {
    this.deps = deps;
    this.origin = accountOrigin(deps.origin);
  }

  /** Nothing new may begin. */
  get admissionClosed(): boolean {
    return this.closing || this.maintenancePauses.size > 0;
  }

  assertOpen(): void {
    if (this.admissionClosed) throw new AccountError("ACCOUNT_CLOSING");
  }

  snapshot(): DesktopAccountState {
    return structuredClone(this.state);
  }

  publish(change: AccountChange = {}): void {
    const { mediaSources, pending, selectedAccountId, source } = this.saved;
    this.state = {
      ...this.state,
      ...change,
      revision: this.state.revision + 1,
      source,
      selectedAccountId,
      mediaSources: { ...mediaSources },
      pendingRevocation: pending.length > 0,
      primaryActivation: null,
    };
    this.deps.onState(this.snapshot());
  }

  /** Ends the lease, and whatever was begun with it. */
  invalidate(): void {
    this.verifiedAt = 0;
    this.lease = "";
    this.deps.onInvalidate();
  }

  async initialize(): Promise<void> {
    this.assertOpen();
  }

  // Nobody can sign in yet: what follows refuses, and there is no session to confirm, to keep or to end.

  login(): Promise<DesktopAccountState> {
    return notBuilt();
  }

  cancel(): Promise<DesktopAccountState> {
    return notBuilt();
  }

  reopen(): Promise<DesktopAccountState> {
    return notBuilt();
  }

  logout(): Promise<DesktopAccountState> {
    return notBuilt();
  }

  /** Confirms the session, unless that was done a moment ago. Never fails: what it finds shows in the state. */
  async verify(_isForced = false): Promise<void> {}

  testModel(): Promise<DesktopAccountState> {
    return notBuilt();
  }

  retryKey(): Promise<DesktopAccountState> {
    return notBuilt();
  }

  selectSource(_source: AccountSource, _expected?: unknown): Promise<DesktopAccountState> {
    return notBuilt();
  }

  selectMediaSource(_kind: MediaKind, _source: MediaSource): Promise<DesktopAccountState> {
    return notBuilt();
  }

  cancelPrimaryActivation(_id?: string): Promise<DesktopAccountState> {
    return notBuilt();
  }

  invalidatePrimaryActivation(): void {}

  openLink(_link: unknown): Promise<void> {
    return notBuilt();
  }

  persist(): Promise<void> {
    return notBuilt();
  }

  runtimeState(): Promise<models.AccountRuntimeState> {
    return models.runtimeState(this);
  }

  modelCredential(lease: string): Promise<string> {
    return models.modelCredential(this, lease);
  }

  recordVideoJob(id: unknown, lease: string): Promise<void> {
    return models.recordVideoJob(this, id, lease);
  }

  ownsVideoJob(id: string): boolean {
    return models.ownsVideoJob(this, id);
  }

  async modelKeyRejected(): Promise<void> {}

  async close(): Promise<void> {
    this.closing = true;
  }
}

async function notBuilt(): Promise<never> {
  throw new AccountError("ACCOUNT_UNAVAILABLE");
}
