import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from "node:crypto";
import { mkdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { createPrivateFile } from "../../core/create-private-file.ts";
import { hasCode, makeFolderPrivate, readPrivateFile, statusOf } from "./private-files.ts";

/** The encrypted record. */
export const LOCAL_ACCOUNT_FILE = "account.local.enc";
const LOCAL_ACCOUNT_KEY_FILE = "account.local.key";

const PREFIX = "local-v1:";
/** Takes part in every encryption. A record opens only under the label that it was written with, so it never changes. */
const LABEL = Buffer.from("pellowmarsh-account-storage-v1");
const KEY_BYTES = 32;
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;

const MESSAGES = {
  ACCOUNT_LOCAL_KEY_MISSING: "Local account encryption key is missing",
  ACCOUNT_LOCAL_KEY_INVALID: "Invalid local account data or key",
  ACCOUNT_LOCAL_DATA_INVALID: "Invalid local account data or key",
};
type LocalAccountStorageCode = keyof typeof MESSAGES;

/**
 * The record or its key is lost, and a reset helps. It doesn't help when a folder has the wrong rights, so that failure has no
 * code.
 */
export class LocalAccountStorageError extends Error {
  override readonly name = "LocalAccountStorageError";
  readonly code: LocalAccountStorageCode;

  constructor(code: LocalAccountStorageCode) {
    super(MESSAGES[code]);
    this.code = code;
  }
}

/** Whether the user may set aside what is stored and sign in anew. */
export function canRecoverAccountStorage(code: string | null | undefined): boolean {
  return typeof code === "string" && Object.hasOwn(MESSAGES, code);
}

function encryptWithKey(text: string, key: Uint8Array): string {
  const vector = randomBytes(VECTOR_BYTES);
  const cipher = createCipheriv("aes-256-gcm", key, vector).setAAD(LABEL);
  const encrypted = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return PREFIX + Buffer.concat([vector, cipher.getAuthTag(), encrypted]).toString("base64");
}

function decryptWithKey(payload: Buffer, key: Uint8Array): string {
  const decipher = createDecipheriv("aes-256-gcm", key, payload.subarray(0, VECTOR_BYTES), {
    authTagLength: TAG_BYTES,
  })
    .setAAD(LABEL)
    .setAuthTag(payload.subarray(VECTOR_BYTES, VECTOR_BYTES + TAG_BYTES));
  const text = decipher.update(payload.subarray(VECTOR_BYTES + TAG_BYTES));
  return Buffer.concat([text, decipher.final()]).toString("utf8");
}

/**
 * Encrypts the account's record without ever asking the user, as the system's own store might. The key lies beside the
 * record: what protects both are the rights of their folder, and no program of the same user is kept out.
 */
export class LocalAccountSecrets {
  readonly #directory: string;
  readonly #platform: NodeJS.Platform;

  constructor(directory: string, platform: NodeJS.Platform) {
    this.#directory = directory;
    this.#platform = platform;
  }

  get #keyPath(): string {
    return join(this.#directory, LOCAL_ACCOUNT_KEY_FILE);
  }

  get #recordPath(): string {
    return join(this.#directory, LOCAL_ACCOUNT_FILE);
  }

  /** Makes the folder when there is none. Fails when it is not the user's alone. */
  assertAvailable(): void {
    mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
    if (!makeFolderPrivate(this.#directory, this.#platform)) {
      throw new Error("Account storage directory must be private to the current user");
    }
  }

  /** The caller wipes it after use. */
  key(create: boolean): Buffer {
    this.assertAvailable();
    const existing = readPrivateFile(
      this.#keyPath,
      this.#platform,
      () => new Error("Invalid local account encryption key"),
    );
    // An application that was ended while it made the key has left an empty file.
    if (existing && existing.length > 0) {
      if (existing.length !== KEY_BYTES) throw new LocalAccountStorageError("ACCOUNT_LOCAL_KEY_INVALID");
      return existing;
    }
    // A new key would never open a record that is there already.
    if (!create || statusOf(this.#recordPath))
      throw new LocalAccountStorageError("ACCOUNT_LOCAL_KEY_MISSING");
    if (existing) rmSync(this.#keyPath);
    const key = randomBytes(KEY_BYTES);
    try {
      createPrivateFile(this.#keyPath, key);
      return key;
    } catch (error) {
      key.fill(0);
      // Another process was quicker: its key counts.
      if (hasCode(error, "EEXIST")) return this.key(false);
      throw error;
    }
  }

  encrypt(text: string): string {
    const key = this.key(true);
    try {
      return encryptWithKey(text, key);
    } finally {
      key.fill(0);
    }
  }

  decrypt(envelope: string): string {
    const encoded = envelope.slice(PREFIX.length);
    const payload = Buffer.from(encoded, "base64");
    const isWhole = payload.length >= VECTOR_BYTES + TAG_BYTES && payload.toString("base64") === encoded;
    if (!envelope.startsWith(PREFIX) || !isWhole) {
      throw new LocalAccountStorageError("ACCOUNT_LOCAL_DATA_INVALID");
    }
    const key = this.key(false);
    try {
      return decryptWithKey(payload, key);
    } catch {
      throw new LocalAccountStorageError("ACCOUNT_LOCAL_DATA_INVALID");
    } finally {
      key.fill(0);
    }
  }

  /**
   * Puts a new record with a new key in the place of the present pair, which is kept in a folder of its own. When that
   * fails the old pair is back; when it is interrupted, the record is unreadable as before and never looks signed out.
   */
  recover(text: string): void {
    this.assertAvailable();
    const backup = join(this.#directory, `recovery-${Date.now()}-${randomUUID()}`);
    mkdirSync(backup, { mode: 0o700 });
    const key = randomBytes(KEY_BYTES);
    const newKey = `${this.#keyPath}.${randomUUID()}.tmp`;
    const newRecord = `${this.#recordPath}.${randomUUID()}.tmp`;
    const oldFiles: (Buffer | null)[] = [];
    try {
      oldFiles.push(this.#backUp(LOCAL_ACCOUNT_FILE, backup));
      const oldKey = this.#backUp(LOCAL_ACCOUNT_KEY_FILE, backup);
      oldFiles.push(oldKey);
      createPrivateFile(newKey, key);
      createPrivateFile(newRecord, encryptWithKey(text, key));
      renameSync(newKey, this.#keyPath);
      try {
        renameSync(newRecord, this.#recordPath);
      } catch (error) {
        if (oldKey) {
          createPrivateFile(newKey, oldKey);
          renameSync(newKey, this.#keyPath);
        } else {
          rmSync(this.#keyPath, { force: true });
        }
        throw error;
      }
    } finally {
      for (const secret of [key, ...oldFiles]) secret?.fill(0);
      for (const path of [newKey, newRecord]) rmSync(path, { force: true });
    }
  }

  #backUp(name: string, backup: string): Buffer | null {
    const path = join(this.#directory, name);
    if (statusOf(path)?.isSymbolicLink()) throw new Error("Invalid local account storage file");
    const bytes = readPrivateFile(
      path,
      this.#platform,
      () => new Error("Account storage file must be private"),
    );
    if (bytes) createPrivateFile(join(backup, name), bytes);
    return bytes;
  }
}
