/** Whose models the agent uses. The shell keeps the choice; the gateway acts on it. */
import { AccountError } from "./account-error.ts";
import type { AccountPrimaryActivation, DesktopAccountState } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { accountPrimaryActivation } from "./primary-activation.ts";
import { isAccountSource, isMediaKind, isMediaSource } from "./saved-account.ts";

/**
 * Chooses for everything that has no choice of its own. With an offer, the choice counts only while that offer stands. The
 * latest choice wins, also over one that still waits for the service or for its save.
 */
export async function selectSource(
  account: CindervaultAccount,
  source: unknown,
  activation?: unknown,
): Promise<DesktopAccountState> {
  account.assertOpen();
  if (!isAccountSource(source)) throw new AccountError("INVALID_ACCOUNT_SOURCE");
  const expected = activation === undefined ? null : accountPrimaryActivation(activation);
  if (expected && source !== "account") throw new AccountError("INVALID_ACCOUNT_ACTIVATION");
  const version = ++account.sourceSelectionVersion;
  if (!expected) {
    account.suppressPrimaryActivation();
    account.publish();
  }
  const assertCurrent = () => {
    const isCurrent =
      account.sourceSelectionVersion === version && (!expected || isOffered(account, expected));
    if (!isCurrent) {
      throw new AccountError(expected ? "ACCOUNT_PRIMARY_ACTIVATION_STALE" : "ACCOUNT_SOURCE_CHANGED");
    }
  };
  await account.initialize();
  account.assertOpen();
  assertCurrent();
  if (source === "manual" && account.saved.source === "manual") return account.snapshot();
  if (source === "account") {
    await account.verify();
    account.assertOpen();
    assertCurrent();
  }

  // Nothing waits from here to the change.
  const { epoch, saved } = account;
  const { selectedAccountId, source: before } = saved;
  if (source === "account") saved.selectedAccountId = usableAccountId(account);
  saved.source = source;
  try {
    await saveChoice(account);
  } catch (error) {
    if (account.sourceSelectionVersion === version && account.epoch === epoch) {
      Object.assign(saved, { source: before, selectedAccountId });
      account.publish();
    }
    throw error;
  }
  assertCurrent();
  if (expected) account.dropPrimaryActivation();
  account.publish();
  return account.snapshot();
}

function isOffered(
  { primaryActivation, saved }: CindervaultAccount,
  expected: AccountPrimaryActivation,
): boolean {
  const { accountId, id, sessionId } = expected;
  return (
    primaryActivation?.id === id &&
    [primaryActivation, saved.tokens].every(
      (one) => one?.accountId === accountId && one.sessionId === sessionId,
    )
  );
}

/** The account whose models can be called now. */
function usableAccountId({ saved, state }: CindervaultAccount): string {
  const isReady = state.status === "signed_in" && state.keyStatus === "ready";
  if (!isReady || !saved.tokens) throw new AccountError("ACCOUNT_MODEL_UNAVAILABLE");
  return saved.tokens.accountId;
}

/** A choice of one's own models counts also while the record cannot be read, until the next start. */
async function saveChoice(account: CindervaultAccount): Promise<void> {
  if (!account.isRecordUnread) await account.persist();
}

/** Chooses for pictures or for videos. Choices are made one after another, each with its save. */
export async function selectMediaSource(
  account: CindervaultAccount,
  kind: unknown,
  source: unknown,
): Promise<DesktopAccountState> {
  await account.initialize();
  account.assertOpen();
  if (!isMediaKind(kind) || !isMediaSource(source)) throw new AccountError("INVALID_ACCOUNT_SOURCE");
  const choice = account.mediaChoices.then(async () => {
    account.assertOpen();
    const { mediaAccountIds, mediaSources } = account.saved;
    const before = { accountId: mediaAccountIds[kind], source: mediaSources[kind] };
    if (source === "account") mediaAccountIds[kind] = usableAccountId(account);
    mediaSources[kind] = source;
    try {
      await saveChoice(account);
    } catch (error) {
      mediaAccountIds[kind] = before.accountId;
      mediaSources[kind] = before.source;
      throw error;
    }
    account.publish();
    return account.snapshot();
  });
  account.mediaChoices = choice.catch(() => {});
  return choice;
}
