import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createMemoryPlatform } from "../../hosts/memory/host.ts";
import type { Call } from "../bridge/register.ts";
import { systemClock } from "../core/clock.ts";
import { ExitState } from "../core/exit-state.ts";
import { accountHandlers } from "./account-operations.ts";
import type { DesktopAccountState } from "./account-state.ts";
import { DesktopAccounts } from "./desktop-accounts.ts";
import { initialize } from "./session/restore.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "accounts-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function room() {
  const host = createMemoryPlatform({ userDataDir: folder });
  const exit = new ExitState();
  const profiles = { home: join(folder, "pellowmarsh") };
  const states: DesktopAccountState[] = [];
  const accounts = new DesktopAccounts({
    ...host,
    clock: systemClock,
    exit,
    profiles,
    origin: "https://account.test",
    sendState: (state) => void states.push(state),
    activateMainWindow: async () => {},
  });
  return { accounts, exit, host, profiles, states };
}

it("has one account for each profile, and tells the windows of the active one alone", async () => {
  const { accounts, exit, profiles, states } = room();
  const first = accounts.desktopAccount();
  expect(accounts.desktopAccount()).toBe(first);
  first.account.publish();
  profiles.home = join(folder, "other");
  first.account.publish();
  expect([accounts.desktopAccount() === first, states.length]).toEqual([false, 1]);

  exit.isQuitting = true;
  profiles.home = join(folder, "third");
  expect(() => accounts.desktopAccount()).toThrow("ACCOUNT_CLOSING");
  await accounts.close(Promise.resolve());
  expect(accounts.entries.size).toBe(2);
});

it("makes a new account once the profile's new owner is done, also when an old one did not close", async () => {
  const { accounts, states } = room();
  const old = accounts.desktopAccount();
  old.account.publish({ status: "signed_in" });
  const pause = accounts.pauseForMaintenance();
  await pause.wait(new AbortController().signal);
  old.account.record.waitForWrites = async () => {
    throw new Error("EIO");
  };
  await expect(accounts.retire()).rejects.toThrow("EIO");
  expect(() => accounts.desktopAccount()).toThrow("ACCOUNT_CLOSING");
  pause.resume();
  const next = accounts.desktopAccount();
  const shown = states.at(-1)?.revision ?? 0;
  await initialize(next.account);
  // Otherwise a page would take the old account's state for the newer one.
  expect(states.at(-1)).toMatchObject({ revision: shown + 1, status: "signed_out" });
  expect([next === old, next.account.admission.isClosed, old.account.admission.isClosed]).toEqual([
    false,
    false,
    true,
  ]);
});

it("closes accounts at once, their proxies after the gateways, and one failure stops no other", async () => {
  const { accounts, profiles } = room();
  const closed: string[] = [];
  for (const name of ["a", "b"]) {
    profiles.home = join(folder, name);
    const { account, proxy } = accounts.desktopAccount();
    account.service.end = () => void closed.push(`account ${name}`);
    account.record.persistOwed = async () => {
      if (name === "a") throw new Error("The sign-in is not saved.");
    };
    proxy.close = async () => void closed.push(`proxy ${name}`);
  }
  let settle = () => {};
  const gatewaysSettled = new Promise<void>((resolve) => {
    settle = resolve;
  });
  const end = accounts.close(gatewaysSettled);
  expect(closed).toEqual(["account a", "account b"]);
  settle();
  await expect(end).rejects.toThrow("The sign-in is not saved.");
  expect(closed).toEqual(["account a", "account b", "proxy a", "proxy b"]);
});

it("resets a lost sign-in only for a page that is still there when the user has agreed", async () => {
  const { accounts, exit, host } = room();
  const { account } = accounts.desktopAccount();
  account.deps.secrets.assertAvailable();
  writeFileSync(join(account.deps.directory, "account.local.enc"), "lost", { mode: 0o600 });
  const { accountAction } = accountHandlers({ accounts, dialogs: host.dialogs, text: (key) => key });
  let isTrusted = true;
  const page = host.windows.createWindow({
    size: { width: 1, height: 1 },
    page: { devTools: true, dialogs: "on", spellCheck: true },
  }).page;
  const call: Call = { sender: { page, frame: null }, isStillTrusted: () => isTrusted };
  await expect(accountAction(call, "LOGIN")).rejects.toThrow("INVALID_ACCOUNT_ACTION");

  const questions: string[] = [];
  host.dialogs.askUser = async (_window, { buttons, message }) => {
    questions.push(message);
    return buttons.indexOf("account.recoveryConfirm");
  };
  isTrusted = false;
  await expect(accountAction(call, "login")).rejects.toThrow("ACCOUNT_IPC_FORBIDDEN");
  isTrusted = true;
  exit.updateApplying = true;
  await expect(accountAction(call, "login")).rejects.toThrow("ACCOUNT_CLOSING");
  exit.updateApplying = false;
  expect(await accountAction(call, "cancel")).toMatchObject({ errorCode: "ACCOUNT_LOCAL_DATA_INVALID" });
  expect(questions).toEqual(["account.recoveryMessage"]);
  await accounts.retire();
});
