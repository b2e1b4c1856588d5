import { type DesktopAccountState, NO_SESSION } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";

/**
 * Signs out on this computer at once; the service hears of it afterwards. The marker comes before the record: without it, a
 * crash in between would bring the session back.
 */
export async function performLogout(account: CindervaultAccount): Promise<DesktopAccountState> {
  account.assertOpen();
  if (account.isRecordUnread) {
    // The session in there ends as soon as somebody can read it.
    await account.logoutTombstone();
    return account.snapshot();
  }
  account.sourceSelectionVersion++;
  account.suppressPrimaryActivation();
  account.loginResult?.finish("cancelled");
  account.epoch++;
  account.closeAttempt();
  account.invalidate();
  const marker = outcomeOf(account.logoutTombstone());
  const { saved } = account;
  if (saved.tokens) saved.pending.push(saved.tokens);
  saved.tokens = null;
  saved.key = null;
  account.links = {};
  account.publish({
    ...NO_SESSION,
    status: "signed_out",
    errorCode: null,
    walletErrorCode: null,
    loginExpiresAt: null,
  });

  // Without a marker, only the record keeps the session from coming back; without both, only its end at the service.
  const outcomes = [await marker, await outcomeOf(account.persist())];
  if (!account.admissionClosed) void account.retryRevocations();
  for (const outcome of outcomes) if (outcome.status === "rejected") throw outcome.reason;
  return account.snapshot();
}

async function outcomeOf(work: Promise<void>): Promise<PromiseSettledResult<void>> {
  const [outcome] = await Promise.allSettled([work]);
  return outcome;
}
