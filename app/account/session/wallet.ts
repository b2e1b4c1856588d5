/*
 * Fetches the wallet for one epoch of the session, checks that it belongs to the signed-in
 * account, and publishes it. Wallet trouble has its own status and error code, so it leaves the
 * session's status alone. An error that ends the session is also thrown on to the caller.
 */
import { AccountError, codeOf, endsSession } from "../account-error.ts";
import type { AccountWallet } from "../account-state.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { invalidResponse, requiredRecord, requiredText } from "../response-checks.ts";
import { resource } from "./session-requests.ts";

const BALANCES = ["available", "recharge", "bonus", "debt", "frozen"] as const;

/** Shows what the account holds. An older wallet stays in view until a newer one comes. Fails only when the session is over. */
export async function refreshWallet(account: CindervaultAccount, epoch: number): Promise<void> {
  const isCurrent = account.session.right(epoch);
  if (!isCurrent()) return;
  if (!account.state.wallet) account.publish({ walletStatus: "loading" });
  try {
    const reply = await resource(account, "wallet");
    if (!isCurrent()) return;
    if (reply.account_id !== account.record.saved.tokens?.accountId) {
      throw new AccountError("ACCOUNT_IDENTITY_MISMATCH");
    }
    account.publish({ wallet: readWallet(reply), walletStatus: "ready", walletErrorCode: null });
  } catch (error) {
    // A failure that comes after the session has changed says nothing about the wallet in view
    // now.
    if (!isCurrent() || account.admission.isClosed) return;
    const walletStatus = account.state.wallet ? "stale" : "error";
    account.publish({ walletStatus, walletErrorCode: codeOf(error) });
    if (endsSession(error)) throw error;
  }
}

function readWallet(reply: Readonly<Record<string, unknown>>): AccountWallet {
  const balances = requiredRecord(reply.balances);
  // Amounts stay texts, so no digits are lost to rounding. "-12.50" passes; "1e3", ".5" and the
  // number 5 don't.
  const isAmount = (value: unknown) => typeof value === "string" && /^-?\d+(?:\.\d{1,16})?$/.test(value);
  // One missing or malformed balance rejects the whole wallet, so old and new amounts are never
  // mixed.
  if (!BALANCES.every((name) => isAmount(balances[name]))) throw invalidResponse();
  return {
    currency: requiredText(reply.currency, 8),
    balances: balances as AccountWallet["balances"],
    asOf: requiredText(reply.as_of, 64),
  };
}
