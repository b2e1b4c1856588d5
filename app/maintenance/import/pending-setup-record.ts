import { mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "../../core/atomic-write-file.ts";
import { messageOf } from "../../core/message-of.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";
import { DesktopStartupError } from "../../core/startup-error.ts";
import type { PendingMigrationProviderSetup, PendingSetups } from "../../onboarding/pending-setup.ts";
import type { MigrationProviderPrefill } from "../../profile/credential/credential-store.ts";
import { isImportTransactionId } from "../../profile/credential/desktop-credential.ts";
import { parseJson } from "../../profile/parse-json.ts";
import { readOptionalDesktopText } from "../../profile/read-optional-text.ts";
import { pathExists } from "../../profile/recovery/path-checks.ts";
import { resolvedPathsEqual } from "../../profile/recovery/resolved-paths.ts";
import { type MigrationSourceKind, migrationSourceKind } from "./import-pages.ts";

/** An import of one source has never left more receipts. */
const MAX_KNOWN_RECEIPTS = 128;

/** What the shell notes before an import and until its user has set the imported provider up. It never holds a key. */
export interface MigrationSetupRecord extends PendingMigrationProviderSetup {
  readonly version: 1;
  readonly source: string;
  readonly sourceKind: MigrationSourceKind;
  readonly target: string;
  /** Receipts that were there before: none of them proves this import. */
  readonly knownReceiptIds: readonly string[];
  /** Where the runtime keeps the credential that the adoption replaces. */
  readonly credentialBackupPath: string;
  /** What an earlier import has left. It counts again when this one comes to nothing. */
  readonly previous?: MigrationSetupRecord;
}

/**
 * Keeps the record of an import in a file beside the profile, which the import replaces. A copy in memory saves time: a start
 * asks for it often.
 */
export class MigrationSetupRecords implements PendingSetups {
  readonly #profiles: Pick<DesktopProfiles, "credentialPath" | "home" | "userDataDir">;
  #copy: MigrationSetupRecord | null = null;

  constructor({
    profiles,
  }: { readonly profiles: Pick<DesktopProfiles, "credentialPath" | "home" | "userDataDir"> }) {
    this.#profiles = profiles;
  }

  get #path(): string {
    return join(this.#profiles.userDataDir, "migration-provider-setup.json");
  }

  importedCredentialBackupPath(transactionId: string): string {
    return join(this.#profiles.userDataDir, `desktop-credential.import-backup.${transactionId}.json`);
  }

  async readPendingMigrationProviderSetup(): Promise<MigrationSetupRecord | null> {
    this.#copy ??= await this.#load();
    return this.#copy;
  }

  async loadPendingMigrationProviderSetup(): Promise<MigrationProviderPrefill | null> {
    const record = await this.readPendingMigrationProviderSetup();
    if (record?.phase === "applying") {
      throw new Error("An interrupted desktop import still needs reconciliation.");
    }
    return record && migrationProviderPrefill(record);
  }

  /** Whether a key is still missing. An installation that named no provider goes on with the one that was saved here. */
  async hasPendingMigrationProviderSetup(): Promise<boolean> {
    const record = await this.readPendingMigrationProviderSetup().catch(() => null);
    return record !== null && (record.provider !== "" || !(await pathExists(this.#profiles.credentialPath)));
  }

  async persistPendingMigrationProviderSetup(record: MigrationSetupRecord): Promise<MigrationSetupRecord> {
    const stored = { ...record, apiKey: "" };
    await mkdir(this.#profiles.userDataDir, { recursive: true });
    await atomicWriteFile(this.#path, JSON.stringify(stored, null, 2), 0o600);
    this.#copy = stored;
    return stored;
  }

  async clearPendingMigrationProviderSetup(): Promise<void> {
    this.forget();
    await rm(this.#path, { force: true });
  }

  /** Renames a record that can't be read, and so keeps it for people who help. */
  async putAside(): Promise<void> {
    await rename(this.#path, join(this.#profiles.userDataDir, "migration-provider-setup.damaged.json"));
  }

  /** For callers that remove or replace the file themselves. */
  forget(): void {
    this.#copy = null;
  }

  async #load(): Promise<MigrationSetupRecord | null> {
    const refuse = (message: string) => new DesktopStartupError("setup_record_invalid", message);
    const text = await readOptionalDesktopText(this.#path).catch((failure: unknown) => {
      throw refuse(`Could not read the pending desktop import record: ${messageOf(failure)}`);
    });
    if (text === null) return null;
    let stored: Readonly<Record<string, unknown>> | null;
    try {
      stored = recordOf(parseJson(text));
      if (!stored) throw new Error("record root is not an object");
    } catch (failure) {
      throw refuse(`The pending desktop import record is malformed: ${messageOf(failure)}`);
    }
    const record = this.#parse(stored);
    if (typeof record === "string") throw refuse(record);
    return record;
  }

  /** The record, or what is wrong with it. */
  #parse(stored: Readonly<Record<string, unknown>>): MigrationSetupRecord | string {
    const text = (key: string) => {
      const value = stored[key];
      return typeof value === "string" ? value : "";
    };
    const { home } = this.#profiles;
    const connection = {
      provider: text("provider"),
      model: text("model"),
      baseUrl: text("baseUrl"),
      apiKeyEnv: text("apiKeyEnv"),
      apiKey: "",
    };
    // For a short time, builds kept nothing but the provider.
    if (!Object.hasOwn(stored, "phase")) {
      return {
        version: 1,
        phase: "needs-setup",
        source: "",
        sourceKind: "cli-home",
        target: home,
        knownReceiptIds: [],
        committedTransactionId: "",
        credentialBackupPath: "",
        ...connection,
      };
    }
    const { committedTransactionId, credentialBackupPath, knownReceiptIds, version } = stored;
    const isSound =
      version === 1 &&
      isReceiptList(knownReceiptIds) &&
      (committedTransactionId === "" || isImportTransactionId(committedTransactionId)) &&
      typeof credentialBackupPath === "string";
    if (!isSound) return "The pending desktop import record has invalid transaction metadata.";
    const phase = (["applying", "needs-setup"] as const).find((known) => known === stored.phase);
    const sourceKind = migrationSourceKind(stored.sourceKind);
    const [source, target] = [text("source"), text("target")];
    const isBackupOwn =
      credentialBackupPath === "" ||
      resolvedPathsEqual(credentialBackupPath, this.importedCredentialBackupPath(committedTransactionId));
    if (!phase || !sourceKind || !source || !isBackupOwn || !resolvedPathsEqual(target, home)) {
      return "The pending desktop import record does not match this desktop profile.";
    }
    const earlier = recordOf(stored.previous);
    const previous = earlier && this.#parse(earlier);
    return {
      version: 1,
      phase,
      source,
      sourceKind,
      target,
      knownReceiptIds,
      committedTransactionId,
      credentialBackupPath,
      ...connection,
      ...(previous && typeof previous !== "string" && { previous }),
    };
  }
}

export function isReceiptList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.length <= MAX_KNOWN_RECEIPTS && value.every(isImportTransactionId);
}

/** The provider settings that an import has found; null when it found none. */
export function migrationProviderPrefill({
  apiKeyEnv,
  baseUrl,
  model,
  provider,
}: MigrationProviderPrefill): MigrationProviderPrefill | null {
  return provider ? { provider, model, baseUrl, apiKeyEnv, apiKey: "" } : null;
}
