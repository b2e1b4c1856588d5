import { randomUUID } from "node:crypto";
import type { AccountPrimaryActivation } from "../account-state.ts";
import type { AccountTokens } from "../record/saved-account.ts";

/** The sign-in that an offer comes from. */
interface OfferOrigin {
  readonly epoch: number;
  /** The choice's `offerVersion` from before the sign-in. */
  readonly offerVersion: number;
}

/**
 * Decides which choice of models counts: the latest one alone. Once after each sign-in, the user is offered the account's models,
 * unless they have chosen by themselves meanwhile. What was chosen is in the record.
 */
export class ModelChoice {
  /** Grows with every choice, and with whatever overrules one. */
  #version = 0;
  #offer: AccountPrimaryActivation | null = null;
  /** An offer that waits for the first confirmation of its session. */
  #prepared: { readonly offer: AccountPrimaryActivation; readonly epoch: number } | null = null;
  #offerVersion = 0;
  /** The last choice for pictures or videos; it never fails. */
  #mediaChoices: Promise<unknown> = Promise.resolve();

  /** Answers whether this choice is still the latest. */
  begin(): () => boolean {
    const version = ++this.#version;
    return () => this.#version === version;
  }

  /** Makes choices for pictures and videos one after another. */
  inTurn<T>(choose: () => Promise<T>): Promise<T> {
    const choice = this.#mediaChoices.then(choose);
    this.#mediaChoices = choice.catch(() => {});
    return choice;
  }

  /** The user has ended the session: neither a choice that is under way counts any more, nor an offer. */
  overrule(): void {
    this.#version++;
    this.withdrawOffer();
  }

  /** A choice that is under way meant the account of before, and the sign-in makes an offer of its own. */
  beginSignIn(): void {
    this.#version++;
    this.takeOffer();
  }

  /** What the user is offered now. */
  get offer(): AccountPrimaryActivation | null {
    return this.#offer;
  }

  /** Grows with every withdrawal. */
  get offerVersion(): number {
    return this.#offerVersion;
  }

  /** Whether the offer of this id is made, or will be. */
  hasOffer(id: string): boolean {
    return this.#offer?.id === id || this.#prepared?.offer.id === id;
  }

  /** Prepares an offer for the session of a sign-in, unless the user has chosen since that began. */
  prepareOffer({ accountId, sessionId }: AccountTokens, { epoch, offerVersion }: OfferOrigin): void {
    if (offerVersion !== this.#offerVersion) return;
    this.#prepared = { offer: { id: randomUUID(), accountId, sessionId }, epoch };
  }

  /** The session has proved good: now the offer can be made. */
  makeOffer(epoch: number, tokens: AccountTokens | null): void {
    const prepared = this.#prepared;
    this.#prepared = null;
    if (prepared?.epoch !== epoch) return;
    const { offer } = prepared;
    if (offer.accountId === tokens?.accountId && offer.sessionId === tokens.sessionId) this.#offer = offer;
  }

  /** Ends an offer that was accepted, or is out of date. A sign-in that is under way may still make its own. */
  takeOffer(): void {
    this.#offer = null;
    this.#prepared = null;
  }

  /** Ends the offer, also one that a running sign-in would make later. Answers whether there was one. */
  withdrawOffer(): boolean {
    const hadOffer = this.#offer !== null || this.#prepared !== null;
    this.#offerVersion++;
    this.takeOffer();
    return hadOffer;
  }
}
