import { randomUUID } from "node:crypto";
import { access, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "../../core/atomic-write-file.ts";
import { createPrivateFile } from "../../core/create-private-file.ts";
import { onceFree } from "../../core/once-free.ts";
import { pathIsFile } from "../../profile/recovery/path-checks.ts";
import { AccountError, codeOf } from "../account-error.ts";
import type { AccountSource, MediaKind, MediaSource } from "../account-state.ts";
import {
  LOCAL_ACCOUNT_FILE,
  type LocalAccountSecrets,
  LocalAccountStorageError,
} from "./local-account-secrets.ts";
import { hasCode } from "./private-files.ts";
import {
  type AccountManagedKey,
  type AccountTokens,
  emptySavedAccount,
  parseSavedAccount,
  type SavedAccount,
} from "./saved-account.ts";

/** Says that the stored session was given up, whatever the record says: it is written first. */
const LOGOUT_MARKER = "logged-out";
/**
 * Says that the account's models were chosen, also when the record can't be read any more. After a new sign-in, only a user who
 * had chosen them gets them back: others don't want to pay for them.
 */
const CHOSEN_MARKER = "account-chosen";
const INSTALLATION_FILE = "installation-id";
/** The record in an earlier format. It is only looked for, never read. */
const LEGACY_ACCOUNT_FILE = "account.enc";

/**
 * What of the account outlives a restart. Each change counts at once, and is on disk after a `persist`. Writes are made one after
 * the other, in the order they were asked for.
 */
export class AccountRecord {
  /** Where everything about this account is kept. */
  readonly #directory: string;
  readonly #secrets: LocalAccountSecrets;
  #saved = emptySavedAccount();
  #isUnread = false;
  /** The last write that was asked for; it never fails. */
  #writes: Promise<void> = Promise.resolve();
  /** The marker of a logout, or a session to be ended, is not on disk yet. */
  #isLogoutOwed = false;
  #isRevocationOwed = false;
  #installationId = "";

  constructor(directory: string, secrets: LocalAccountSecrets) {
    this.#directory = directory;
    this.#secrets = secrets;
  }

  /** The record as it counts now. Each change makes a new object. */
  get saved(): SavedAccount {
    return this.#saved;
  }

  /**
   * There may be a record, but it could not be read. Whatever is in memory then must not take its place, whatever the
   * account's status says meanwhile: only a reset may, which keeps the old one.
   */
  get isUnread(): boolean {
    return this.#isUnread;
  }

  // The session and its key

  keepTokens(tokens: AccountTokens | null): void {
    this.#change({ tokens });
  }

  keepKey(key: AccountManagedKey | null): void {
    this.#change({ key });
  }

  dropSession(): void {
    this.#change({ tokens: null, key: null });
  }

  // Sessions that are still to be ended at the service

  /** Drops the session, and has it ended. */
  giveUpSession(): void {
    const { pending, tokens } = this.#saved;
    this.#change({ tokens: null, key: null, pending: tokens ? [...pending, tokens] : pending });
  }

  addPending(tokens: AccountTokens): void {
    const { pending } = this.#saved;
    if (pending.some(({ sessionId }) => sessionId === tokens.sessionId)) return;
    this.#change({ pending: [...pending, tokens] });
  }

  /** The old tokens are spent. This changes them in place, so that the new ones reach all code that holds this object. */
  renewPending(tokens: AccountTokens, fresh: AccountTokens): void {
    Object.assign(tokens, fresh);
  }

  removePending(tokens: AccountTokens): void {
    this.#change({ pending: this.#saved.pending.filter((queued) => queued !== tokens) });
  }

  // Whose models are used

  chooseSource(
    choice: Partial<Pick<SavedAccount, "source" | "selectedAccountId" | "recoveryPending">>,
  ): void {
    this.#change(choice);
  }

  chooseMediaSource(kind: MediaKind, source: MediaSource, accountId: string | null): void {
    const { mediaAccountIds, mediaSources } = this.#saved;
    this.#change({
      mediaSources: { ...mediaSources, [kind]: source },
      mediaAccountIds: { ...mediaAccountIds, [kind]: accountId },
    });
  }

  addVideoJob(id: string, accountId: string): void {
    this.#change({ videoJobs: { ...this.#saved.videoJobs, [id]: accountId } });
  }

  #change(change: Partial<SavedAccount>): void {
    this.#saved = { ...this.#saved, ...change };
  }

  // On disk

  /**
   * Saves the record as it is now, not as it will be when the write's turn comes. A sign-in takes the marker of an earlier
   * logout away with it, unless it has been overtaken by then: `isSignInCurrent` is asked when the record is there.
   */
  async persist(isSignInCurrent = () => false): Promise<void> {
    if (this.#isUnread) throw new AccountError("ACCOUNT_STORAGE_UNAVAILABLE");
    this.#secrets.assertAvailable();
    const { source } = this.#saved;
    const envelope = this.#secrets.encrypt(JSON.stringify(this.#saved));
    await this.queueWrite(async () => {
      await this.#openDirectory();
      await atomicWriteFile(join(this.#directory, LOCAL_ACCOUNT_FILE), envelope, 0o600);
      if (isSignInCurrent()) await rm(join(this.#directory, LOGOUT_MARKER), { force: true });
      await this.#markSource(source);
    });
  }

  /** Saves whose models were chosen. While the record can't be read, that is all that a later start gets to know. */
  async persistChoice(): Promise<void> {
    if (!this.#isUnread) return this.persist();
    const { source } = this.#saved;
    await this.queueWrite(() => this.#markSource(source));
  }

  /** Never fails: it only matters once the record is lost, too. */
  async #markSource(source: AccountSource): Promise<void> {
    const marker = join(this.#directory, CHOSEN_MARKER);
    const done = source === "account" ? writeFile(marker, "", { mode: 0o600 }) : rm(marker, { force: true });
    await done.catch(() => {});
  }

  /** From here on no restart brings the session back. When it fails, `persistOwed` saves the record instead. */
  async markLogout(): Promise<void> {
    this.#isLogoutOwed = true;
    await this.queueWrite(async () => {
      await this.#openDirectory();
      const marker = join(this.#directory, LOGOUT_MARKER);
      await writeFile(marker, "1", { mode: 0o600 }).catch(async (error) => {
        // On a full disk it is there all the same, only empty.
        if (!(await pathIsFile(marker))) throw error;
      });
      this.#isLogoutOwed = false;
    });
  }

  /** Saves a session that is still to be ended. When it fails, `persistOwed` tries it again. */
  async persistPending(): Promise<void> {
    this.#isRevocationOwed = true;
    await this.persist();
    this.#isRevocationOwed = false;
  }

  /** For the next quiet moment: saves what could not be saved when it should have been. */
  async persistOwed(): Promise<void> {
    const isOwed = this.#isLogoutOwed || this.#isRevocationOwed;
    if (!isOwed || this.#isUnread) return;
    try {
      await this.persist();
    } catch (error) {
      // When no session is still to be ended, the tokens on disk are of no use to anybody. Nothing is lost by leaving them.
      if (this.#saved.pending.length > 0) throw error;
      return;
    }
    this.#isLogoutOwed = false;
    this.#isRevocationOwed = false;
  }

  /** Completes or fails with this write. The next writes are made in either case. */
  queueWrite(write: () => Promise<void>): Promise<void> {
    const done = this.#writes.then(write);
    this.#writes = done.catch(() => {});
    return done;
  }

  async waitForWrites(): Promise<void> {
    let last: Promise<void>;
    do {
      last = this.#writes;
      await last;
    } while (last !== this.#writes);
  }

  /** Reads what an earlier run has saved. What cannot be read stays as it is, and the failure's code says why. */
  async read(): Promise<"nothing" | "record" | "earlier-format"> {
    try {
      return await onceFree(() => this.#read());
    } catch (error) {
      this.#isUnread = true;
      const isAccountChosen = await exists(join(this.#directory, CHOSEN_MARKER)).catch(() => false);
      this.#saved = emptySavedAccount(isAccountChosen ? "account" : "manual");
      throw new AccountError(readFailureCode(error));
    }
  }

  async #read(): Promise<"nothing" | "record" | "earlier-format"> {
    await removeUnfinished(this.#directory);
    const envelope = await readOptional(join(this.#directory, LOCAL_ACCOUNT_FILE));
    if (envelope === null) {
      // Only the system's own store could open that one, and it might ask the user.
      if (!(await exists(join(this.#directory, LEGACY_ACCOUNT_FILE)))) return "nothing";
      this.#change({ source: "account" });
      return "earlier-format";
    }
    this.#secrets.assertAvailable();
    this.#saved = parseSavedAccount(this.#secrets.decrypt(envelope));
    const { key, tokens } = this.#saved;
    if ((tokens || key) && (await exists(join(this.#directory, LOGOUT_MARKER)))) {
      this.giveUpSession();
      // The marker says the same until a save succeeds.
      await this.persist().catch(() => {});
    }
    return "record";
  }

  /**
   * Sets a record aside that cannot be read, and begins a new one, with what was chosen since. Only after the user has agreed to
   * it.
   */
  reset(): void {
    const { mediaSources, source } = this.#saved;
    const saved = { ...emptySavedAccount(source), mediaSources, recoveryPending: true };
    try {
      this.#secrets.assertAvailable();
      this.#secrets.recover(JSON.stringify(saved));
    } catch {
      throw new AccountError("ACCOUNT_RECOVERY_FAILED");
    }
    this.#saved = saved;
    this.#isUnread = false;
    this.#isLogoutOwed = false;
    this.#isRevocationOwed = false;
  }

  /** The id by which the account service knows this computer's sign-ins. It is made once. */
  async installation(): Promise<string> {
    if (this.#installationId) return this.#installationId;
    await this.#openDirectory();
    const path = join(this.#directory, INSTALLATION_FILE);
    const text = await readOptional(path);
    const id = text || randomUUID();
    if (!/^[0-9A-Fa-f-]{36}$/.test(id.trim())) throw new AccountError("ACCOUNT_STORAGE_INVALID");
    // An application that was ended while it made the file has left it empty.
    if (text === "") await rm(path);
    if (!text) createPrivateFile(path, id);
    this.#installationId = id.trim();
    return this.#installationId;
  }

  #openDirectory(): Promise<string | undefined> {
    return mkdir(this.#directory, { recursive: true, mode: 0o700 });
  }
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

function readFailureCode(error: unknown): string {
  if (error instanceof LocalAccountStorageError) return error.code;
  const isMalformed =
    error instanceof SyntaxError ||
    ["ACCOUNT_STORAGE_INVALID", "INVALID_ACCOUNT_RESPONSE"].includes(codeOf(error));
  return isMalformed ? "ACCOUNT_LOCAL_DATA_INVALID" : "ACCOUNT_STORAGE_UNAVAILABLE";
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
