/** Keeps the account still while somebody needs the profile for themselves, and closes it for good at the end. */
import { unlessAborted } from "../core/unless-aborted.ts";
import { AccountError } from "./account-error.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";

export interface AccountPause {
  /** Completes when nothing of the account is under way any more; fails when something could not be saved. */
  readonly drained: Promise<void>;
  /** Gives back this one hold, once everything that ran has ended. */
  resume(): void;
}

export interface AccountMaintenancePause {
  /** Completes when every account is still; fails with the signal's reason when that comes first. */
  wait(signal: AbortSignal): Promise<void>;
  resume(): void;
}

/** Waits until everything that runs now has ended and is on disk. Who calls it has closed the admission before. */
export async function drainOperations(account: CindervaultAccount): Promise<void> {
  await Promise.all([
    account.restoring?.catch(() => {}),
    ...Object.values(account.flights).map((flight) => flight.settled()),
  ]);
  await account.waitForWrites();
  const isSaveOwed = account.logoutPersistencePending || account.revocationPersistencePending;
  if (!isSaveOwed || account.isRecordUnread) return;
  try {
    await account.persist();
  } catch (error) {
    // Without a session that is still to be ended, whatever is on disk lets nobody in. Nothing is lost by leaving it.
    if (account.saved.pending.length > 0) throw error;
    return;
  }
  account.logoutPersistencePending = false;
  account.revocationPersistencePending = false;
}

export function pauseForMaintenance(account: CindervaultAccount): AccountPause {
  if (account.closing) throw new AccountError("ACCOUNT_CLOSING");
  const holder = Symbol();
  account.maintenancePauses.add(holder);
  account.loginResult?.close();
  if (account.attempt) {
    account.closeAttempt();
    account.publish({ status: "signed_out", loginExpiresAt: null, errorCode: null });
  }
  account.maintenanceDrain ??= account.drainOperations().finally(() => {
    account.invalidate();
    account.maintenanceDrain = null;
  });
  const drained = account.maintenanceDrain;
  const settled = drained.catch(() => {});
  let isResumed = false;
  return {
    drained,
    resume() {
      if (isResumed) return;
      isResumed = true;
      void settled.then(() => {
        account.maintenancePauses.delete(holder);
        if (!account.admissionClosed && account.restoring) void account.verify(true);
      });
    },
  };
}

export function pauseAccountsForMaintenance(
  accounts: Iterable<Pick<CindervaultAccount, "pauseForMaintenance">>,
): AccountMaintenancePause {
  const pauses: AccountPause[] = [];
  const resume = () => {
    for (const pause of pauses) pause.resume();
  };
  try {
    for (const account of accounts) pauses.push(account.pauseForMaintenance());
  } catch (error) {
    resume();
    throw error;
  }
  const drained = Promise.all(pauses.map((pause) => pause.drained));
  // Who doesn't wait has nobody to tell.
  drained.catch(() => {});
  return {
    resume,
    async wait(signal) {
      await unlessAborted(signal, drained);
    },
  };
}

/**
 * Ends the account in this process. Its session lives on: tokens that are on their way are saved first, and requests that
 * nobody needs any more are dropped, so that no dead network keeps the application from quitting.
 */
export async function performClose(account: CindervaultAccount): Promise<void> {
  account.closing = true;
  account.closeAttempt();
  account.loginResult?.close();
  account.stopPolling?.();
  account.endRequests();
  await account.drainOperations();
  account.epoch++;
  account.invalidate();
}
