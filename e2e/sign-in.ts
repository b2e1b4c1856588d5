import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { LOCAL_ACCOUNT_FILE, LocalAccountSecrets } from "../app/account/record/local-account-secrets.ts";
import { parseSavedAccount, type SavedAccount } from "../app/account/record/saved-account.ts";
import type { Desk, RunningApplication } from "./running-application.ts";

/** Says yes in the browser. */
export async function allowSignIn(application: RunningApplication, lifetimeSeconds: number): Promise<void> {
  const browser = await application.page(/\/api\/oauth\/authorize\?/);
  await browser.until("document.querySelector('[value=allow]')");
  await browser.run(`{
    document.querySelector("[name=lifetime]").value = "${lifetimeSeconds}";
    document.querySelector("[value=allow]").click();
  }`);
  const result = await application.page(/^http:\/\/127\.0\.0\.1:\d+\/oauth\/result\/[\w-]{43}$/);
  await result.until("document.querySelector('h1')?.textContent === '登录成功'");
}

/** The account as it lies on disk, opened like the application does. */
export function savedAccount(desk: Desk): SavedAccount {
  const accounts = join(desk.userData, "pellowmarsh", "desktop-account");
  const directory = join(accounts, readdirSync(accounts)[0] ?? "");
  const envelope = readFileSync(join(directory, LOCAL_ACCOUNT_FILE), "utf8");
  return parseSavedAccount(new LocalAccountSecrets(directory, process.platform).decrypt(envelope));
}
