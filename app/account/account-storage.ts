/** What of the account is on disk, and how it gets there: one write after the other, in the order they were asked for. */
import { randomUUID } from "node:crypto";
import { access, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "../core/atomic-write-file.ts";
import { createPrivateFile } from "../core/create-private-file.ts";
import { pathIsFile } from "../profile/recovery/path-checks.ts";
import { AccountError, codeOf } from "./account-error.ts";
import { NO_SESSION } from "./account-state.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { LocalAccountStorageError } from "./local-account-secrets.ts";
import { hasCode } from "./private-files.ts";
import { emptySavedAccount, parseSavedAccount } from "./saved-account.ts";

/** Says that the stored session was given up, whatever the record says: it is written first. */
const LOGOUT_MARKER = "logged-out";
const INSTALLATION_FILE = "installation-id";
const POLL_MS = 60_000;

function openDirectory({ deps }: CindervaultAccount): Promise<string | undefined> {
  return mkdir(deps.directory, { recursive: true, mode: 0o700 });
}

/** Answers the write's own outcome. One that fails keeps none behind it. */
export function queueWrite(account: CindervaultAccount, write: () => Promise<void>): Promise<void> {
  const done = account.writes.then(write);
  account.writes = done.catch(() => {});
  return done;
}

export async function waitForWrites(account: CindervaultAccount): Promise<void> {
  let last: Promise<void>;
  do {
    last = account.writes;
    await last;
  } while (last !== account.writes);
}

/**
 * Saves the record as it is now, not as it will be when the write's turn comes. With the epoch of a sign-in, the marker of
 * an earlier logout goes too, unless the sign-in has been overtaken by then.
 */
export async function persist(account: CindervaultAccount, signInEpoch?: number): Promise<void> {
  const { deps, saved } = account;
  if (account.isRecordUnread) throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
  deps.assertSecureStorage();
  const envelope = deps.encrypt(JSON.stringify(saved));
  await account.queueWrite(async () => {
    await openDirectory(account);
    await atomicWriteFile(join(deps.directory, deps.storageFile), envelope, 0o600);
    if (signInEpoch === account.epoch) await rm(join(deps.directory, LOGOUT_MARKER), { force: true });
  });
}

/** From here on no restart brings the session back. When it fails, the next quiet moment saves the record instead. */
export async function logoutTombstone(account: CindervaultAccount): Promise<void> {
  account.logoutPersistencePending = true;
  await account.queueWrite(async () => {
    await openDirectory(account);
    const marker = join(account.deps.directory, LOGOUT_MARKER);
    await writeFile(marker, "1", { mode: 0o600 }).catch(async (error) => {
      // On a full disk it is there all the same, only empty.
      if (!(await pathIsFile(marker))) throw error;
    });
    account.logoutPersistencePending = false;
  });
}

/** By this the account service knows this computer's sign-ins. Made once. */
export async function installation(account: CindervaultAccount): Promise<string> {
  if (account.installationId) return account.installationId;
  await openDirectory(account);
  const path = join(account.deps.directory, INSTALLATION_FILE);
  const text = await readOptional(path);
  const id = text || randomUUID();
  if (!/^[0-9A-Fa-f-]{36}$/.test(id.trim())) throw new AccountError("ACCOUNT_STORAGE_INVALID");
  // An application that was ended while it made the file has left it empty.
  if (text === "") await rm(path);
  if (!text) createPrivateFile(path, id);
  account.installationId = id.trim();
  return account.installationId;
}

/** Reads what an earlier run has saved. Never fails; what cannot be read stays as it is, and the state says why. */
export async function restore(account: CindervaultAccount): Promise<void> {
  try {
    await readRecord(account);
  } catch (error) {
    account.isRecordUnread = true;
    account.saved = emptySavedAccount();
    account.invalidate();
    account.publish({
      ...NO_SESSION,
      status: "storage_unavailable",
      errorCode: restoreFailureCode(error),
    });
    return;
  }
  account.startPolling();
}

async function readRecord(account: CindervaultAccount): Promise<void> {
  const { directory, legacyStorageFile, storageFile } = account.deps;
  await removeUnfinished(directory);
  const envelope = await readOptional(join(directory, storageFile));
  if (envelope === null) {
    // Only the system's own store could open that one, and it might ask the user.
    if (await exists(join(directory, legacyStorageFile))) {
      account.saved.source = "account";
      account.publish({ status: "reauth_required", errorCode: "ACCOUNT_LOGIN_REQUIRED" });
    }
    return;
  }
  account.deps.assertSecureStorage();
  const saved = parseSavedAccount(account.deps.decrypt(envelope));
  account.saved = saved;
  if ((saved.tokens || saved.key) && (await exists(join(directory, LOGOUT_MARKER)))) {
    if (saved.tokens) saved.pending.push(saved.tokens);
    saved.tokens = null;
    saved.key = null;
    // The marker says the same until a save succeeds.
    await account.persist().catch(() => {});
  }
  account.publish({ status: saved.tokens ? "verifying" : "signed_out" });
}

/**
 * An application that is ended during a save leaves the new record beside the old one. It is never used: it may hold a
 * session that the user has ended since, and a key that still works.
 */
async function removeUnfinished(directory: string): Promise<void> {
  const names = await readdir(directory).catch(() => []);
  const left = names.filter((name) => /^account\..+\.[0-9a-f-]{36}\.tmp$/.test(name));
  await Promise.allSettled(left.map((name) => rm(join(directory, name), { force: true })));
}

function restoreFailureCode(error: unknown): string {
  if (error instanceof LocalAccountStorageError) return error.code;
  const isMalformed =
    error instanceof SyntaxError ||
    ["ACCOUNT_STORAGE_INVALID", "INVALID_ACCOUNT_RESPONSE"].includes(codeOf(error));
  return isMalformed ? "ACCOUNT_LOCAL_DATA_INVALID" : "ACCOUNT_STORAGE_UNAVAILABLE";
}

/** Tries the session now, and again from time to time. */
export function startPolling(account: CindervaultAccount): void {
  if (account.closing || account.stopPolling) return;
  const tick = () => {
    account.stopPolling = account.clock.after(POLL_MS, tick);
    void account.verify();
  };
  tick();
}

async function readOptional(path: string): Promise<string | null> {
  try {
    return await readFile(path, "utf8");
  } catch (error) {
    if (hasCode(error, "ENOENT")) return null;
    throw error;
  }
}

async function exists(path: string): Promise<boolean> {
  try {
    await access(path);
    return true;
  } catch (error) {
    if (hasCode(error, "ENOENT")) return false;
    throw error;
  }
}
