import type { Clock } from "../core/clock.ts";
import { AccountError } from "./account-error.ts";
import * as links from "./account-links.ts";
import { accountOrigin } from "./account-origin.ts";
import type { AccountPrimaryActivation, DesktopAccountState } from "./account-state.ts";
import * as storage from "./account-storage.ts";
import type { AccountDeviceDescription } from "./device-description.ts";
import type { CindervaultLoginResult } from "./login-result.ts";
import { performLogout } from "./logout.ts";
import * as maintenance from "./maintenance-pause.ts";
import * as keys from "./managed-key.ts";
import * as models from "./model-access.ts";
import * as sources from "./model-sources.ts";
import * as activation from "./primary-activation.ts";
import * as revocation from "./revocation.ts";
import { type AccountTokens, newSavedAccount, type SavedAccount } from "./saved-account.ts";
import * as service from "./service-requests.ts";
import type { SendServiceRequest } from "./service-transport.ts";
import * as signIn from "./sign-in.ts";
import { SingleFlight } from "./single-flight.ts";
import * as verification from "./verification.ts";
import { refreshWallet } from "./wallet.ts";

export interface CindervaultAccountOptions {
  /** Where everything about this account is kept. */
  readonly directory: string;
  /** The encrypted record's name in there. */
  readonly storageFile: string;
  /** That of an earlier format. It is only looked for, never read. */
  readonly legacyStorageFile: string;
  readonly origin: string;
  readonly clock: Clock;
  /** Fails unless only the user can get at the record. */
  assertSecureStorage(): void;
  encrypt(text: string): string;
  decrypt(envelope: string): string;
  /** Puts a new record into the place of one that cannot be read. */
  recoverStorage(text: string): void;
  readonly sendRequest: SendServiceRequest;
  /** Null when the computer has no name to send. */
  describeDevice(): AccountDeviceDescription | null;
  /** In the user's browser. */
  openExternal(address: string): Promise<void>;
  /** The page after a sign-in opens the application by a link of its own, not by asking us. */
  readonly openAppViaProtocol: boolean;
  /** Brings the application's window to the front. */
  onOpenDesktop(): Promise<void>;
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

/** What a publication can change; the rest follows from what the account holds. */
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
  readonly clock: Clock;
  readonly origin: string;
  saved: SavedAccount = newSavedAccount();
  state: DesktopAccountState = SIGNED_OUT;
  installationId = "";
  /** The sign-in whose question stands in the browser. */
  attempt: signIn.LoginAttempt | null = null;
  /** Tells the browser how the last sign-in ended. */
  loginResult: CindervaultLoginResult | null = null;
  /** Grows when a sign-in begins or a session is given up: work that began under an older value has lost its right. */
  epoch = 0;

  /** The last write that was asked for; it never fails. */
  writes: Promise<void> = Promise.resolve();
  /** The one reading of the stored record, from its beginning on. */
  restoring: Promise<void> | null = null;
  /**
   * There may be a record, but it could not be read. Whatever is in memory then must not take its place, whatever the
   * status says meanwhile: only a reset may, which keeps the old one.
   */
  isRecordUnread = false;
  /** The marker of a logout, or a session to be ended, is not on disk yet. */
  logoutPersistencePending = false;
  revocationPersistencePending = false;

  /** What runs once at a time, and has to end before the account is still. */
  readonly flights = {
    login: new SingleFlight<DesktopAccountState>(),
    recovery: new SingleFlight<DesktopAccountState>(),
    completion: new SingleFlight<void>(),
    refresh: new SingleFlight<void>(),
    verification: new SingleFlight<void>(),
    keyLoad: new SingleFlight<void>(),
    revocations: new SingleFlight<void>(),
    logout: new SingleFlight<DesktopAccountState>(),
  };
  /** May wait for the user's answer to a question. */
  readonly loginRequest = new SingleFlight<DesktopAccountState>();
  /** Set for good by `close`. */
  closing = false;
  #closed: Promise<void> | null = null;
  readonly #requests = new AbortController();
  /** Who keeps the account still for now. */
  readonly maintenancePauses = new Set<symbol>();
  maintenanceDrain: Promise<void> | null = null;

  /** When the session was last found valid, in milliseconds since 1970; 0 when that says nothing any more. */
  verifiedAt = 0;
  links: links.AccountLinks = {};
  /** Stands for the managed key outside this process; empty when no model may be called. */
  lease = "";
  stopPolling: (() => void) | null = null;

  primaryActivation: AccountPrimaryActivation | null = null;
  /** An offer that a sign-in has prepared, and that nobody has seen yet. */
  primaryActivationLogin: activation.PreparedActivation | null = null;
  primaryActivationVersion = 0;
  /** Grows with every choice of a source, and with whatever overrules one. */
  sourceSelectionVersion = 0;
  /** The last choice for pictures or videos; it never fails. */
  mediaChoices: Promise<unknown> = Promise.resolve();

  constructor(deps: CindervaultAccountOptions) {
    this.deps = deps;
    this.clock = deps.clock;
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
      primaryActivation: this.primaryActivation,
    };
    this.deps.onState(this.snapshot());
  }

  /** Ends the lease, and whatever was begun with it. */
  invalidate(): void {
    this.verifiedAt = 0;
    this.lease = "";
    this.deps.onInvalidate();
  }

  // What is stored

  async initialize(): Promise<void> {
    this.assertOpen();
    this.restoring ??= storage.restore(this);
    await this.restoring;
  }

  queueWrite(write: () => Promise<void>): Promise<void> {
    return storage.queueWrite(this, write);
  }

  waitForWrites(): Promise<void> {
    return storage.waitForWrites(this);
  }

  persist(signInEpoch?: number): Promise<void> {
    return storage.persist(this, signInEpoch);
  }

  logoutTombstone(): Promise<void> {
    return storage.logoutTombstone(this);
  }

  installation(): Promise<string> {
    return storage.installation(this);
  }

  startPolling(): void {
    storage.startPolling(this);
  }

  // Signing in

  login(): Promise<DesktopAccountState> {
    return this.flights.login.run(() => signIn.startLogin(this));
  }

  recoverLogin(): Promise<DesktopAccountState> {
    return this.flights.recovery.run(() => signIn.recoverAndLogin(this));
  }

  cancel(): Promise<DesktopAccountState> {
    return signIn.cancel(this);
  }

  reopen(): Promise<DesktopAccountState> {
    return signIn.reopen(this);
  }

  closeAttempt(): void {
    signIn.closeAttempt(this);
  }

  // Talking to the service

  /** Aborted when the account closes. */
  get requestsEnd(): AbortSignal {
    return this.#requests.signal;
  }

  endRequests(): void {
    this.#requests.abort();
  }

  json(path: string, request?: service.AccountRequest): Promise<Readonly<Record<string, unknown>>> {
    return service.json(this, path, request);
  }

  exchange(grant: Readonly<Record<string, string>>): Promise<AccountTokens> {
    return service.exchange(this, grant);
  }

  refreshTokens(): Promise<void> {
    return this.flights.refresh.run(() => verification.refreshTokens(this));
  }

  resource(path: string, method?: string): Promise<Readonly<Record<string, unknown>>> {
    return verification.resource(this, path, method);
  }

  get isConfirmed(): boolean {
    return verification.isConfirmed(this);
  }

  verify(isForced = false): Promise<void> {
    return verification.verify(this, isForced);
  }

  refreshWallet(epoch: number): Promise<void> {
    return refreshWallet(this, epoch);
  }

  openLink(link: unknown): Promise<void> {
    return links.openLink(this, link);
  }

  // The key and whose models are used

  ensureKey(epoch: number, isForced = false): Promise<void> {
    return this.flights.keyLoad.run(() => keys.loadKey(this, epoch, isForced));
  }

  testModel(): Promise<DesktopAccountState> {
    return keys.testModel(this);
  }

  retryKey(): Promise<DesktopAccountState> {
    return keys.retryKey(this);
  }

  modelKeyRejected(secret: string): Promise<void> {
    return keys.modelKeyRejected(this, secret);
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

  selectSource(source: unknown, activation?: unknown): Promise<DesktopAccountState> {
    return sources.selectSource(this, source, activation);
  }

  selectMediaSource(kind: unknown, source: unknown): Promise<DesktopAccountState> {
    return sources.selectMediaSource(this, kind, source);
  }

  // The offer after a sign-in

  preparePrimaryActivation(attempt: signIn.LoginAttempt, tokens: AccountTokens): void {
    activation.preparePrimaryActivation(this, attempt, tokens);
  }

  offerPrimaryActivation(): void {
    activation.offerPrimaryActivation(this);
  }

  suppressPrimaryActivation(): boolean {
    return activation.suppressPrimaryActivation(this);
  }

  cancelPrimaryActivation(id?: string): Promise<DesktopAccountState> {
    return activation.cancelPrimaryActivation(this, id);
  }

  /** Forgets it without a word against the offer of a sign-in that is under way. */
  dropPrimaryActivation(): void {
    this.primaryActivation = null;
    this.primaryActivationLogin = null;
  }

  /** The page that had the offer has gone. Touches nothing else, and works at any time. */
  invalidatePrimaryActivation(): void {
    if (this.suppressPrimaryActivation()) this.publish();
  }

  // The end of a session, and of the account

  revoke(tokens: AccountTokens): Promise<void> {
    return revocation.revoke(this, tokens);
  }

  revokeUnacceptedLogin(tokens: AccountTokens): Promise<void> {
    return revocation.revokeUnacceptedLogin(this, tokens);
  }

  retryRevocations(): Promise<void> {
    return this.flights.revocations.run(() => revocation.drainRevocations(this));
  }

  logout(): Promise<DesktopAccountState> {
    return this.flights.logout.run(() => performLogout(this));
  }

  drainOperations(): Promise<void> {
    return maintenance.drainOperations(this);
  }

  pauseForMaintenance(): maintenance.AccountPause {
    return maintenance.pauseForMaintenance(this);
  }

  /** Everybody gets the same end, until it fails: then the next call tries anew. */
  close(): Promise<void> {
    this.#closed ??= maintenance.performClose(this).catch((error) => {
      this.#closed = null;
      throw error;
    });
    return this.#closed;
  }
}
