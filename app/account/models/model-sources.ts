/** Whose models the agent uses. The shell keeps the choice; the gateway acts on it. */
import { recordOf } from "../../core/record.ts";
import { UUID_V4 } from "../../core/uuid.ts";
import { AccountError } from "../account-error.ts";
import type { AccountPrimaryActivation, DesktopAccountState } from "../account-state.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { isAccountSource, isMediaKind, isMediaSource } from "../record/saved-account.ts";
import { initialize } from "../session/restore.ts";
import { verify } from "../session/verification.ts";

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it keeps out.
const ID = /^[^\u0000- \u007f]{1,256}$/;

/**
 * Chooses for everything that has no choice of its own. With an offer, the choice counts only while that offer stands. The
 * latest choice wins, also over one that still waits for the service or for its save.
 */
export async function selectSource(
  account: CindervaultAccount,
  source: unknown,
  activation?: unknown,
): Promise<DesktopAccountState> {
  const { admission, choice, record, session } = account;
  admission.assertOpen();
  if (!isAccountSource(source)) throw new AccountError("INVALID_ACCOUNT_SOURCE");
  const expected = activation === undefined ? null : accountPrimaryActivation(activation);
  if (expected && source !== "account") throw new AccountError("INVALID_ACCOUNT_ACTIVATION");
  const isLatest = choice.begin();
  if (!expected) {
    choice.withdrawOffer();
    account.publish();
  }
  const assertCurrent = () => {
    if (isLatest() && (!expected || isOffered(account, expected))) return;
    throw new AccountError(expected ? "ACCOUNT_PRIMARY_ACTIVATION_STALE" : "ACCOUNT_SOURCE_CHANGED");
  };
  await initialize(account);
  admission.assertOpen();
  assertCurrent();
  if (source === "manual" && record.saved.source === "manual") return account.snapshot();
  if (source === "account") {
    await verify(account);
    admission.assertOpen();
    assertCurrent();
  }

  // Nothing waits from here to the change.
  const { epoch } = session;
  const { selectedAccountId, source: before } = record.saved;
  record.chooseSource({
    source,
    ...(source === "account" && { selectedAccountId: usableAccountId(account) }),
  });
  try {
    await record.persistChoice();
  } catch (error) {
    if (isLatest() && session.epoch === epoch) {
      record.chooseSource({ source: before, selectedAccountId });
      account.publish();
    }
    throw error;
  }
  assertCurrent();
  if (expected) choice.takeOffer();
  account.publish();
  return account.snapshot();
}

/** Reads the offer that a page says it accepts. */
function accountPrimaryActivation(value: unknown): AccountPrimaryActivation {
  const record = recordOf(value);
  const isOnly =
    Object.keys(record ?? {})
      .sort()
      .join() === "accountId,id,sessionId";
  const { accountId, id, sessionId } = record ?? {};
  const isId = (text: unknown): text is string => typeof text === "string" && ID.test(text);
  if (!isOnly || !isId(accountId) || !isId(sessionId) || typeof id !== "string" || !UUID_V4.test(id)) {
    throw new AccountError("INVALID_ACCOUNT_ACTIVATION");
  }
  return { id, accountId, sessionId };
}

function isOffered({ choice, record }: CindervaultAccount, expected: AccountPrimaryActivation): boolean {
  const { accountId, id, sessionId } = expected;
  return (
    choice.offer?.id === id &&
    [choice.offer, record.saved.tokens].every(
      (one) => one?.accountId === accountId && one.sessionId === sessionId,
    )
  );
}

/** The account whose models can be called now. */
function usableAccountId({ hasModels, record }: CindervaultAccount): string {
  const { tokens } = record.saved;
  if (!hasModels || !tokens) throw new AccountError("ACCOUNT_MODEL_UNAVAILABLE");
  return tokens.accountId;
}

/** Chooses for pictures or for videos. Choices are made one after another, each with its save. */
export async function selectMediaSource(
  account: CindervaultAccount,
  kind: unknown,
  source: unknown,
): Promise<DesktopAccountState> {
  const { admission, choice, record } = account;
  await initialize(account);
  admission.assertOpen();
  if (!isMediaKind(kind) || !isMediaSource(source)) throw new AccountError("INVALID_ACCOUNT_SOURCE");
  return choice.inTurn(async () => {
    admission.assertOpen();
    const { mediaAccountIds, mediaSources } = record.saved;
    const accountId = source === "account" ? usableAccountId(account) : mediaAccountIds[kind];
    record.chooseMediaSource(kind, source, accountId);
    try {
      await record.persistChoice();
    } catch (error) {
      record.chooseMediaSource(kind, mediaSources[kind], mediaAccountIds[kind]);
      throw error;
    }
    account.publish();
    return account.snapshot();
  });
}

/** The user doesn't want the offer. With an id, only the offer of that id is meant. */
export async function cancelPrimaryActivation(
  account: CindervaultAccount,
  id?: string,
): Promise<DesktopAccountState> {
  account.admission.assertOpen();
  if (id !== undefined) {
    if (!UUID_V4.test(id)) throw new AccountError("INVALID_ACCOUNT_ACTIVATION");
    if (!account.choice.hasOffer(id)) return account.snapshot();
  }
  account.choice.withdrawOffer();
  account.publish();
  return account.snapshot();
}

/** The page that had the offer has gone. Touches nothing else, and works at any time. */
export function invalidatePrimaryActivation(account: CindervaultAccount): void {
  if (account.choice.withdrawOffer()) account.publish();
}
