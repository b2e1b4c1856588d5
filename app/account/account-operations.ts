import type { Call, Handlers } from "../bridge/register.ts";
import type { MessageKey } from "../core/messages/en.ts";
import type { Dialogs } from "../platform/dialogs.ts";
import { AccountError } from "./account-error.ts";
import type { DesktopAccountState } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import type { DesktopAccounts } from "./desktop-accounts.ts";
import { retryKey, testModel } from "./models/model-access.ts";
import { cancelPrimaryActivation, selectMediaSource, selectSource } from "./models/model-sources.ts";
import { initialize } from "./session/restore.ts";
import { logout } from "./session/session-end.ts";
import { verify } from "./session/verification.ts";
import { cancel, reopen, requestAccountLogin } from "./sign-in/sign-in.ts";

export interface AccountOperationsDeps {
  readonly accounts: DesktopAccounts;
  readonly dialogs: Pick<Dialogs, "askUser">;
  text(key: MessageKey): string;
}

type Action = (account: CindervaultAccount) => Promise<DesktopAccountState>;

/** All actions but "login", which may have to ask the user something. */
const ACTIONS: Readonly<Record<string, Action>> = {
  cancel,
  reopen,
  refresh: async (account) => {
    await verify(account, true);
    return account.snapshot();
  },
  test: testModel,
  "retry-key": retryKey,
  logout,
};

/** What pages do with the account. A failure's message is its code. */
export function accountHandlers(deps: AccountOperationsDeps) {
  const { accounts } = deps;
  const current = () => {
    accounts.assertStaying();
    return accounts.desktopAccount().account;
  };
  return {
    getAccountState: async () => {
      const account = current();
      await initialize(account);
      return account.snapshot();
    },
    accountAction: async (call, action) => {
      const account = current();
      await initialize(account);
      if (action === "login") {
        return requestAccountLogin(account, () => confirmAccountRecovery(deps, call, account));
      }
      const act = typeof action === "string" && Object.hasOwn(ACTIONS, action) ? ACTIONS[action] : null;
      if (!act) throw new AccountError("INVALID_ACCOUNT_ACTION");
      return act(account);
    },
    selectAccountSource: async (_call, source, offer) => selectSource(current(), source, offer ?? undefined),
    cancelAccountPrimaryActivation: async (_call, id) => {
      const account = current();
      // What a page leaves out may arrive as null.
      const isAbsent = id === undefined || id === null;
      if (!isAbsent && typeof id !== "string") throw new AccountError("INVALID_ACCOUNT_ACTIVATION");
      return cancelPrimaryActivation(account, isAbsent ? undefined : id);
    },
    selectAccountMediaSource: async (_call, kind, source) => selectMediaSource(current(), kind, source),
    openAccountLink: async (_call, link) => {
      const { admission, deps, session } = current();
      admission.assertOpen();
      await deps.openExternal(session.addressOf(link));
    },
  } satisfies Partial<Handlers>;
}

/** Asks whether a sign-in that cannot be read may be set aside. What was true before the question may not be true after. */
async function confirmAccountRecovery(
  { accounts, dialogs, text }: AccountOperationsDeps,
  call: Call,
  account: CindervaultAccount,
): Promise<boolean> {
  const choice = await dialogs.askUser(call.sender.page.window, {
    kind: "warning",
    title: text("account.recoveryTitle"),
    message: text("account.recoveryMessage"),
    detail: text("account.recoveryDetail"),
    buttons: [text("common.cancel"), text("account.recoveryConfirm")],
    defaultButton: 0,
    cancelButton: 0,
  });
  if (!call.isStillTrusted()) throw new AccountError("ACCOUNT_IPC_FORBIDDEN");
  accounts.assertStaying();
  if (accounts.desktopAccount().account !== account) throw new AccountError("ACCOUNT_CLOSING");
  return choice === 1;
}
