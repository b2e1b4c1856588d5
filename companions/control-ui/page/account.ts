/** The user's account as the desktop describes it, and the words for the user. */
import { useAnswer } from "./controls.tsx";
import type { Desktop } from "./desktop.ts";

export type Source = "manual" | "account";
export type MediaKind = "image" | "video";

export interface AccountState {
  /** Grows with every change. */
  readonly revision: number;
  /**
   * For hasModels only signed_in counts; unverified is not enough, even with a key that is ready.
   */
  readonly status:
    | "signed_out"
    | "authorizing"
    | "verifying"
    | "signed_in"
    | "unverified"
    | "reauth_required"
    | "storage_unavailable";
  /**
   * Null when there is no profile to show, so readers must check before they take a name from it.
   */
  readonly profile: {
    readonly accountId: string;
    readonly displayName: string;
    readonly maskedPhone: string;
  } | null;
  readonly wallet: {
    readonly currency: string;
    /**
     * The amounts are strings. Convert them before comparing, since as text "9" is greater than
     * "10".
     */
    readonly balances: Readonly<Record<"available" | "recharge" | "bonus" | "debt" | "frozen", string>>;
    readonly asOf: string;
  } | null;
  readonly walletStatus: "idle" | "loading" | "ready" | "stale" | "error";
  /**
   * Kept apart from status: somebody can be signed in while the key is still loading or is
   * disabled, and then hasModels is false.
   */
  readonly keyStatus: "missing" | "loading" | "ready" | "disabled" | "unavailable";
  readonly errorCode: string | null;
  readonly walletErrorCode: string | null;
  readonly source: Source;
  /**
   * The account that was chosen, which need not be the one in profile. Without a profile,
   * usesThisAccount compares this with undefined, which null does not equal, so the result is
   * false then too.
   */
  readonly selectedAccountId: string | null;
  readonly mediaSources: Readonly<Record<MediaKind, "inherit" | Source>>;
  readonly pendingRevocation: boolean;
  readonly loginExpiresAt: number | null;
  /**
   * May be absent as well as null; check for both.
   */
  readonly primaryActivation?: { readonly id: string } | null;
}

/** The account as it is now; nothing until the desktop has answered. */
export function useAccount(desktop: Desktop): { readonly account?: AccountState; readonly error?: string } {
  // The account comes in two ways: asked for here, and heard through events. An error of the
  // question wins over any event, and an event alone is not shown before the answer is there.
  const { value: asked, error } = useAnswer(() => desktop.call<AccountState>("getAccountState"));
  const heard = desktop.latest("onAccountState")?.data as AccountState | undefined;
  if (error) return { error };
  if (!asked) return {};
  // The higher revision wins, whichever came last: with 5 asked and 7 heard, the event is shown;
  // with 7 asked and 5 heard, the answer. On a tie the answer stays.
  return { account: heard && heard.revision > asked.revision ? heard : asked };
}

/** Whether the account's models answer now. */
export const hasModels = ({ status, keyStatus }: AccountState) =>
  status === "signed_in" && keyStatus === "ready";

/** Whether the agent was told to use the account that is signed in, and no earlier one. */
export const usesThisAccount = ({ profile, selectedAccountId, source }: AccountState) =>
  source === "account" && selectedAccountId === profile?.accountId;

/**
 * Takes milliseconds or a date as text, and gives hours and minutes in the user's own locale and
 * time zone. The day is not shown.
 */
export const timeOf = (moment: number | string) =>
  new Date(moment).toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" });

/**
 * The keys are searched for inside the failure's text, in this order, and the first hit wins. A
 * key that is part of another must therefore stand after it, and an empty key would match
 * everything.
 */
const REASONS: Readonly<Record<string, string>> = {
  ACCOUNT_BROWSER_UNAVAILABLE: "Your browser could not be opened.",
  ACCOUNT_CLOSING: "The desktop is busy with something else. Please try again in a moment.",
  ACCOUNT_IDENTITY_MISMATCH: "The account service answered for somebody else.",
  ACCOUNT_LINK_UNAVAILABLE: "The account service has not said yet where that page is.",
  // Several codes begin like this.
  ACCOUNT_LOCAL_: "Its file is damaged or incomplete. A new sign-in keeps a copy of it.",
  ACCOUNT_LOGIN_CANCELLED: "The question in your browser was answered with no.",
  ACCOUNT_LOGIN_IN_PROGRESS: "Another sign-in is still being checked.",
  ACCOUNT_LOGIN_REQUIRED: "Please sign in first.",
  ACCOUNT_LOGIN_TIMEOUT: "The question in your browser was not answered in time.",
  ACCOUNT_MODEL_TEST_FAILED: "The models did not answer.",
  ACCOUNT_MODEL_UNAVAILABLE: "The account's models can't be used at the moment.",
  ACCOUNT_NETWORK_UNAVAILABLE: "The account service can't be reached. Are you connected to the internet?",
  ACCOUNT_PRIMARY_ACTIVATION_STALE: "That offer is over. You can still choose below.",
  ACCOUNT_RECOVERY_FAILED: "The old sign-in could not be set aside, and is still there.",
  ACCOUNT_SESSION_EXPIRED: "Your last sign-in has run out.",
  ACCOUNT_SESSION_REVOKED: "Your last sign-in was ended from somewhere else.",
  ACCOUNT_SOURCE_CHANGED: "Another choice came in between.",
  ACCOUNT_STORAGE_UNAVAILABLE: "Your sign-in could not be read or saved on this computer.",
  INVALID_ACCOUNT_RESPONSE: "The account service has a problem. Please try again later.",
  MANAGED_KEY_DISABLED: "The account service has switched the models of this account off.",
  invalid_grant: "Your last sign-in is not valid any more.",
};

/** Says what a failure means. For a rare one, the text names the code, which helps support. */
export function reason(failure: string): string {
  // The code may stand anywhere in the text: "Error: ACCOUNT_CLOSING" finds its sentence, and
  // whatever holds ACCOUNT_LOCAL_ finds the one for that beginning.
  const code = Object.keys(REASONS).find((known) => failure.includes(known));
  // With no known code the lookup uses the empty string, which is no key, so "E42" becomes
  // "Something went wrong (E42)."
  return REASONS[code ?? ""] ?? `Something went wrong (${failure}).`;
}
