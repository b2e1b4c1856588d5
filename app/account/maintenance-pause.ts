/** Keeps the account still while an operation needs the profile to itself, and closes it for good at the end. */
import { unlessAborted } from "../core/unless-aborted.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { verify } from "./session/verification.ts";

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

export function pauseForMaintenance(account: CindervaultAccount): AccountPause {
  const { admission, session, signIn } = account;
  const release = admission.hold();
  signIn.closeResult();
  if (signIn.attempt) {
    signIn.closeAttempt();
    account.publish({ status: "signed_out", loginExpiresAt: null, errorCode: null });
  }
  const drained = account.drain.run(() => drainOperations(account).finally(() => session.invalidate()));
  const settled = drained.catch(() => {});
  let isResumed = false;
  return {
    drained,
    resume() {
      if (isResumed) return;
      isResumed = true;
      void settled.then(() => {
        release();
        if (!admission.isClosed && account.restoring) void verify(account, true);
      });
    },
  };
}

/** Waits until everything that runs now has ended and is on disk. The caller has closed the admission before. */
async function drainOperations({ flights, record, restoring }: CindervaultAccount): Promise<void> {
  await Promise.all([
    restoring?.catch(() => {}),
    ...Object.values(flights).map((flight) => flight.settled()),
  ]);
  await record.waitForWrites();
  await record.persistOwed();
}

export function pauseAccountsForMaintenance(accounts: Iterable<CindervaultAccount>): AccountMaintenancePause {
  const pauses: AccountPause[] = [];
  const resume = () => {
    for (const pause of pauses) pause.resume();
  };
  try {
    for (const account of accounts) pauses.push(pauseForMaintenance(account));
  } catch (error) {
    resume();
    throw error;
  }
  const drained = Promise.all(pauses.map((pause) => pause.drained));
  // A caller that doesn't wait doesn't need to hear of a failure.
  drained.catch(() => {});
  return {
    resume,
    async wait(signal) {
      await unlessAborted(signal, drained);
    },
  };
}

/**
 * Ends the account in this process. Its session lives on: tokens that are on their way are saved first. All other requests are
 * dropped, so that no dead network keeps the application from quitting. All calls share one end. When it has failed, the next
 * call tries again.
 */
export function close(account: CindervaultAccount): Promise<void> {
  const { admission, service, session, signIn } = account;
  const end = async () => {
    admission.end();
    signIn.closeAttempt();
    signIn.closeResult();
    account.stopPolling?.();
    service.end();
    await drainOperations(account);
    session.end();
  };
  account.closed ??= end().catch((error) => {
    account.closed = null;
    throw error;
  });
  return account.closed;
}
