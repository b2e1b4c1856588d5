/*
 * Derives from the account's published state which texts and buttons the page shows, what a press
 * on sign-in means and what to say when it fails. The functions keep no state, and each accepts
 * null for the time before a state has come. The view and the failure text both use `faultOf`, so
 * they name a mendable storage fault alike.
 */
import type { AccountProfile, DesktopAccountState } from "../../account/account-state.ts";
import type { PageMessageKey } from "../page-data.ts";

/** What the page reads of the account's published state. */
export type AccountSnapshot = Pick<DesktopAccountState, "status" | "keyStatus" | "errorCode"> & {
  readonly profile: Pick<AccountProfile, "displayName"> | null;
};

/** Faults of the local storage that a new sign-in can mend. */
const RECOVERABLE: Readonly<Record<string, PageMessageKey>> = {
  ACCOUNT_LOCAL_KEY_MISSING: "onboarding.account.ACCOUNT_LOCAL_KEY_MISSING",
  ACCOUNT_LOCAL_KEY_INVALID: "onboarding.account.ACCOUNT_LOCAL_KEY_INVALID",
  ACCOUNT_LOCAL_DATA_INVALID: "onboarding.account.ACCOUNT_LOCAL_DATA_INVALID",
};

export interface AccountView {
  readonly login: PageMessageKey;
  readonly canLogIn: boolean;
  readonly canCancel: boolean;
  readonly canContinue: boolean;
  /** Null until the first state has come. */
  readonly status: PageMessageKey | null;
  readonly name: string;
}

export function accountView(snapshot: AccountSnapshot | null): AccountView {
  // With a null snapshot all three are undefined: signing in is possible, cancelling and
  // continuing are not, and the status is null.
  const { status, keyStatus, profile } = snapshot ?? {};
  const fault = faultOf(snapshot);
  return {
    login: fault ? "onboarding.account.recoveryLogin" : "onboarding.account.login",
    canLogIn: status !== "verifying",
    canCancel: status === "authorizing" || status === "verifying",
    canContinue: status === "signed_in" && keyStatus === "ready",
    status: fault ?? (status ? `onboarding.account.${status}` : null),
    name: profile?.displayName ?? "",
  };
}

export function loginAction(snapshot: AccountSnapshot | null): "reopen" | "retry-key" | "login" {
  // Tested before the profile, so a sign-in under way is reopened even when a profile is already
  // there.
  if (snapshot?.status === "authorizing") return "reopen";
  return snapshot?.profile ? "retry-key" : "login";
}

/** What to say when the sign-in button came to nothing. */
export function loginFailure(snapshot: AccountSnapshot | null, message: string): PageMessageKey {
  // The message outranks the snapshot, whatever its status.
  if (message.includes("ACCOUNT_RECOVERY_FAILED")) return "onboarding.account.ACCOUNT_RECOVERY_FAILED";
  if (snapshot?.status !== "storage_unavailable") return "onboarding.account.unverified";
  return faultOf(snapshot) ?? "onboarding.account.storage_unavailable";
}

function faultOf(snapshot: AccountSnapshot | null): PageMessageKey | null {
  // An error code counts only together with this status.
  if (snapshot?.status !== "storage_unavailable") return null;
  return RECOVERABLE[snapshot.errorCode ?? ""] ?? null;
}
