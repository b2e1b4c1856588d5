import { randomUUID } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "../../core/atomic-write-file.ts";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";
import { parseJson } from "../../profile/parse-json.ts";
import { readOptionalDesktopText } from "../../profile/read-optional-text.ts";
import {
  type DesktopMigrationResult,
  MIGRATION_FAILURE_STAGES,
  migrationSourceKind,
} from "./import-pages.ts";
import type { MigrationSetupRecord } from "./pending-setup-record.ts";

export interface LastImportResultDeps {
  readonly log: DesktopLog;
  readonly clock: Pick<Clock, "wall">;
  readonly profiles: Pick<DesktopProfiles, "userDataDir">;
}

/** Keeps how the last import went, for the pages that come after it. */
export class LastImportResult {
  readonly #deps: LastImportResultDeps;

  constructor(deps: LastImportResultDeps) {
    this.#deps = deps;
  }

  get #path(): string {
    return join(this.#deps.profiles.userDataDir, "migration-last-result.json");
  }

  /** Never fails: the page that asked for the import gets its result anyway. */
  async persistDesktopMigrationResult(result: DesktopMigrationResult): Promise<void> {
    const { log, profiles } = this.#deps;
    try {
      await mkdir(profiles.userDataDir, { recursive: true });
      await atomicWriteFile(this.#path, JSON.stringify(result, null, 2), 0o600);
    } catch (failure) {
      log("migration_result_persist_failed", { error: messageOf(failure) });
    }
  }

  /** Null when there is none. Fails when it cannot be read; it can still be dismissed then. */
  async readDesktopMigrationResult(): Promise<DesktopMigrationResult | null> {
    const text = await readOptionalDesktopText(this.#path);
    return text === null ? null : parseResult(parseJson(text));
  }

  /**
   * Notes that the import of this record has taken place, if the kept result says otherwise. There may be none: the application
   * may have ended half-way.
   */
  async correctDesktopMigrationResult(
    { credentialBackupPath, source, sourceKind }: MigrationSetupRecord,
    requiresProviderSetup: boolean,
  ): Promise<void> {
    const stored = await this.readDesktopMigrationResult().catch(() => null);
    const isOther = stored?.source !== source || stored.sourceKind !== sourceKind;
    if (stored && (stored.migrationApplied || isOther)) return;
    await this.persistDesktopMigrationResult({
      id: stored?.id ?? randomUUID(),
      at: stored?.at ?? new Date(this.#deps.clock.wall()).toISOString(),
      ...{ ok: true, migrationApplied: true, restartOk: true, requiresProviderSetup, source, sourceKind },
      ...(credentialBackupPath && { credentialBackupPath }),
    });
  }

  async dismissDesktopMigrationResult(): Promise<void> {
    await rm(this.#path, { force: true });
  }
}

function parseResult(value: unknown): DesktopMigrationResult {
  const stored = recordOf(value) ?? {};
  const text = (key: string) => (typeof stored[key] === "string" ? stored[key] : "");
  const [id, at] = [text("id"), text("at")];
  if (!id || !at) throw new Error("Saved desktop migration result is malformed.");
  const sourceKind = migrationSourceKind(stored.sourceKind);
  const failureStage = MIGRATION_FAILURE_STAGES.find((stage) => stage === stored.failureStage);
  const texts = (["source", "credentialBackupPath", "failureCode", "detail"] as const).flatMap((key) =>
    text(key) ? [[key, text(key)]] : [],
  );
  return {
    id,
    at,
    ok: stored.ok === true,
    migrationApplied: stored.migrationApplied === true,
    restartOk: stored.restartOk === true,
    requiresProviderSetup: stored.requiresProviderSetup === true,
    ...Object.fromEntries(texts),
    ...(sourceKind && { sourceKind }),
    ...(typeof stored.targetReplaced === "boolean" && { targetReplaced: stored.targetReplaced }),
    ...(failureStage && { failureStage }),
  };
}
