/** The offer, once after each sign-in, to use the account's models from now on. */

import { recordOf } from "../core/record.ts";
import { AccountError } from "./account-error.ts";
import type { AccountPrimaryActivation, DesktopAccountState } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import type { AccountTokens } from "./saved-account.ts";
import type { LoginAttempt } from "./sign-in.ts";

/** An offer that waits for the first confirmation of its session. */
export interface PreparedActivation {
  readonly request: AccountPrimaryActivation;
  readonly epoch: number;
  readonly version: number;
}

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it keeps out.
const ID = /^[^\u0000- \u007f]{1,256}$/;

/** Reads the offer that a page says it accepts. */
export function accountPrimaryActivation(value: unknown): AccountPrimaryActivation {
  const record = recordOf(value);
  const isOnly =
    Object.keys(record ?? {})
      .sort()
      .join() === "accountId,id,sessionId";
  const { accountId, id, sessionId } = record ?? {};
  const isId = (text: unknown): text is string => typeof text === "string" && ID.test(text);
  if (!isOnly || !isId(accountId) || !isId(sessionId) || typeof id !== "string" || !UUID.test(id)) {
    throw new AccountError("INVALID_ACCOUNT_ACTIVATION");
  }
  return { id, accountId, sessionId };
}

export function preparePrimaryActivation(
  account: CindervaultAccount,
  { epoch, primaryActivationId: id, primaryActivationVersion: version }: LoginAttempt,
  { accountId, sessionId }: AccountTokens,
): void {
  if (account.primaryActivationVersion !== version) return;
  account.primaryActivationLogin = { request: { id, accountId, sessionId }, epoch, version };
}

/** The session has proved good: now the offer can be made. */
export function offerPrimaryActivation(account: CindervaultAccount): void {
  const offer = account.primaryActivationLogin;
  account.primaryActivationLogin = null;
  if (offer?.epoch !== account.epoch || offer.version !== account.primaryActivationVersion) return;
  const { tokens } = account.saved;
  const isForSession =
    offer.request.accountId === tokens?.accountId && offer.request.sessionId === tokens.sessionId;
  if (isForSession) account.primaryActivation = offer.request;
}

/** Withdraws the offer, also one that a running sign-in would make later. Answers whether there was one. */
export function suppressPrimaryActivation(account: CindervaultAccount): boolean {
  account.primaryActivationVersion++;
  const hadOffer = account.primaryActivation !== null || account.primaryActivationLogin !== null;
  account.dropPrimaryActivation();
  return hadOffer;
}

/** The user doesn't want it. With an id, only the offer of that id is meant. */
export async function cancelPrimaryActivation(
  account: CindervaultAccount,
  id?: string,
): Promise<DesktopAccountState> {
  account.assertOpen();
  if (id !== undefined) {
    if (!UUID.test(id)) throw new AccountError("INVALID_ACCOUNT_ACTIVATION");
    const offers = [account.primaryActivation, account.primaryActivationLogin?.request];
    if (!offers.some((offer) => offer?.id === id)) return account.snapshot();
  }
  account.suppressPrimaryActivation();
  account.publish();
  return account.snapshot();
}
