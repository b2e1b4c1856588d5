import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { Encryption } from "../../app/platform/encryption.ts";

const CIPHER = "aes-256-gcm";

/** Encrypts with a random key that lies in a file of the profile, which only its owner can read. */
export class FileKeyEncryption implements Encryption {
  readonly isAvailable = true;
  readonly #path: () => string;

  constructor(path: () => string) {
    this.#path = path;
  }

  encrypt(text: string): Uint8Array {
    const start = randomBytes(12);
    const cipher = createCipheriv(CIPHER, this.#key(), start);
    const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([start, cipher.getAuthTag(), sealed]);
  }

  decrypt(bytes: Uint8Array): string {
    try {
      const decipher = createDecipheriv(CIPHER, this.#key(), bytes.subarray(0, 12));
      decipher.setAuthTag(bytes.subarray(12, 28));
      return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString("utf8");
    } catch {
      throw new Error("The saved secret could not be decrypted with this profile's key.");
    }
  }

  /** Two processes may make the first key at once: the file that exists wins. */
  #key(): Buffer {
    const path = this.#path();
    try {
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
      writeFileSync(path, randomBytes(32), { mode: 0o600, flag: "wx" });
    } catch (error) {
      if (!(error instanceof Error && "code" in error && error.code === "EEXIST")) throw error;
    }
    return readFileSync(path);
  }
}
