/** The two ends of a session: the user signs out, or it is lost. */
import { type DesktopAccountState, NO_SESSION } from "../account-state.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { retryRevocations } from "./revocation.ts";

/**
 * Signs out on this computer at once; the service hears of it afterwards. The marker comes before the record: without it, a
 * crash in between would bring the session back.
 */
export function logout(account: CindervaultAccount): Promise<DesktopAccountState> {
  const { admission, choice, flights, record, session, signIn } = account;
  return flights.logout.run(async () => {
    admission.assertOpen();
    if (record.isUnread) {
      // The session in the record is ended as soon as the record can be read again.
      await record.markLogout();
      return account.snapshot();
    }
    choice.overrule();
    signIn.finish("cancelled");
    signIn.closeAttempt();
    session.end();
    const marker = outcomeOf(record.markLogout());
    record.giveUpSession();
    account.publish({
      ...NO_SESSION,
      status: "signed_out",
      errorCode: null,
      walletErrorCode: null,
      loginExpiresAt: null,
    });

    // Without the marker, only the record keeps the session from coming back. Without both, only its end at the service does.
    const outcomes = [await marker, await outcomeOf(record.persist())];
    if (!admission.isClosed) void retryRevocations(account);
    for (const outcome of outcomes) if (outcome.status === "rejected") throw outcome.reason;
    return account.snapshot();
  });
}

async function outcomeOf(work: Promise<void>): Promise<PromiseSettledResult<void>> {
  const [outcome] = await Promise.allSettled([work]);
  return outcome;
}

/** The session is over, or as good as over: only a new sign-in helps. That shows at once; then it goes to disk. */
export async function loseSession(account: CindervaultAccount, errorCode: string): Promise<void> {
  const { choice, record, session } = account;
  session.invalidate();
  const marker = record.markLogout();
  record.dropSession();
  choice.withdrawOffer();
  account.publish({ ...NO_SESSION, status: "reauth_required", errorCode });
  // Either of the two keeps the session from coming back after a restart.
  await Promise.allSettled([marker, record.persist()]);
}
