import { randomBytes } from "node:crypto";
import type { Clock } from "../../core/clock.ts";
import { AccountError } from "../account-error.ts";
import type { AccountRecord } from "../record/account-record.ts";
import { type AccountLinks, isAccountLink, readLinks } from "./account-links.ts";

const FRESHNESS_MS = 60_000;

export interface AccountSessionDeps {
  readonly clock: Clock;
  readonly origin: string;
  readonly record: Pick<AccountRecord, "saved">;
  /** Called whenever the lease ends: nothing that was begun with it may go on. */
  onInvalidate(): void;
}

/** What holds for the session in this run of the application: who may still act for it, and when it was last found valid. */
export class AccountSession {
  readonly #deps: AccountSessionDeps;
  #epoch = 0;
  #lease = "";
  #links: AccountLinks = {};
  /** In milliseconds since 1970; 0 when the session has to be confirmed again. */
  #confirmedAt = 0;

  constructor(deps: AccountSessionDeps) {
    this.#deps = deps;
  }

  /** Grows when a sign-in begins or a session is given up: work that began under an older value has lost its right. */
  get epoch(): number {
    return this.#epoch;
  }

  beginEpoch(): number {
    return ++this.#epoch;
  }

  /**
   * The right to go on with what was begun for the session. Late answers must neither show nor keep anything of a session
   * that has ended meanwhile, by a logout or because the service said so.
   */
  right(epoch: number): () => boolean {
    const { record } = this.#deps;
    const { tokens } = record.saved;
    return () =>
      this.#epoch === epoch && tokens !== null && record.saved.tokens?.sessionId === tokens.sessionId;
  }

  /** Stands for the managed key outside this process; empty when no model may be called. */
  get lease(): string {
    return this.#lease;
  }

  /** Makes a lease when there is none. It is worth nothing outside this run of the application. */
  lend(): void {
    this.#lease ||= `pm_local_${randomBytes(32).toString("base64url")}`;
  }

  /** The address of one of the service's own pages about the account. Fails when the last confirmation has not named it. */
  addressOf(link: unknown): string {
    const address = isAccountLink(link) && this.#links[link];
    if (!address) throw new AccountError("ACCOUNT_LINK_UNAVAILABLE");
    return address;
  }

  /** The service has found the session valid, and names its pages. */
  confirm(links: unknown): void {
    this.#links = {};
    this.#links = readLinks(links, this.#deps.origin);
    this.#confirmedAt = this.#deps.clock.wall();
  }

  /** Whether the session was found valid a moment ago. */
  get isFresh(): boolean {
    const age = this.#deps.clock.wall() - this.#confirmedAt;
    // The clock may have been set back.
    return age >= 0 && age < FRESHNESS_MS;
  }

  /** Ends the lease, and whatever was begun with it. */
  invalidate(): void {
    this.#confirmedAt = 0;
    this.#lease = "";
    this.#deps.onInvalidate();
  }

  /** Ends the session: nothing that was begun for it counts any more. */
  end(): void {
    this.#epoch++;
    this.#links = {};
    this.invalidate();
  }
}
