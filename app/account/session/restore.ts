import { codeOf } from "../account-error.ts";
import { NO_SESSION } from "../account-state.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { startPolling } from "./verification.ts";

/** Completes once the account knows what an earlier run has saved. What cannot be read shows in the state, with the reason. */
export async function initialize(account: CindervaultAccount): Promise<void> {
  account.admission.assertOpen();
  account.restoring ??= restore(account);
  await account.restoring;
}

async function restore(account: CindervaultAccount): Promise<void> {
  const { record, session } = account;
  try {
    const found = await record.read();
    // Pages may still show the account that was here before its files were deleted.
    if (found === "nothing" && account.state.revision > 0) account.publish();
    if (found === "record") account.publish({ status: record.saved.tokens ? "verifying" : "signed_out" });
    if (found === "earlier-format") {
      account.publish({ status: "reauth_required", errorCode: "ACCOUNT_LOGIN_REQUIRED" });
    }
  } catch (error) {
    session.invalidate();
    account.publish({ ...NO_SESSION, status: "storage_unavailable", errorCode: codeOf(error) });
    return;
  }
  startPolling(account);
}
