import type { Handlers } from "../bridge/register.ts";
import { AccountError } from "./account-error.ts";
import type { AccountSource, DesktopAccountState, MediaKind, MediaSource } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import type { DesktopAccounts } from "./desktop-accounts.ts";

type Action = (account: CindervaultAccount) => Promise<DesktopAccountState>;

const ACTIONS: Readonly<Record<string, Action>> = {
  login: (account) => account.login(),
  cancel: (account) => account.cancel(),
  reopen: (account) => account.reopen(),
  refresh: async (account) => {
    await account.verify(true);
    return account.snapshot();
  },
  test: (account) => account.testModel(),
  "retry-key": (account) => account.retryKey(),
  logout: (account) => account.logout(),
};

/** What pages do with the account. A failure's message is its code. */
export function accountHandlers(accounts: DesktopAccounts) {
  const current = () => {
    accounts.assertStaying();
    return accounts.desktopAccount().account;
  };
  return {
    getAccountState: async () => {
      const account = current();
      await account.initialize();
      return account.snapshot();
    },
    accountAction: async (_call, action) => {
      const account = current();
      await account.initialize();
      const act = typeof action === "string" && Object.hasOwn(ACTIONS, action) ? ACTIONS[action] : null;
      if (!act) throw new AccountError("INVALID_ACCOUNT_ACTION");
      return act(account);
    },
    selectAccountSource: async (_call, source, expected) =>
      current().selectSource(source as AccountSource, expected ?? undefined),
    cancelAccountPrimaryActivation: async (_call, id) => {
      const account = current();
      if (id !== undefined && id !== null && typeof id !== "string") {
        throw new AccountError("INVALID_ACCOUNT_ACTIVATION");
      }
      return account.cancelPrimaryActivation(id ?? undefined);
    },
    selectAccountMediaSource: async (_call, kind, source) =>
      current().selectMediaSource(kind as MediaKind, source as MediaSource),
    openAccountLink: async (_call, link) => current().openLink(link),
  } satisfies Partial<Handlers>;
}
