import { messageOf } from "../../core/message-of.ts";
import type { GatewaySupervision } from "../../gateway/gateway-supervision.ts";
import type { GatewayPause } from "../../gateway/start/gateway-return.ts";
import type { SecretStorage } from "../../profile/credential/secret-storage.ts";
import type { Engine } from "../../profile/recovery/engine.ts";
import type { KeptRefusals } from "../../profile/settings/kept-refusals.ts";
import { type ProfileRepairDeps, repairProfile } from "../profile-repairs.ts";
import type { DesktopMigrationResult, LegacyImportCandidate, MigrationReport } from "./import-pages.ts";
import type { ImportReconciliation } from "./import-reconciliation.ts";
import { runMigrateCli } from "./migrate-runner.ts";
import {
  firstMeaningfulLine,
  migrationFailureFromReport,
  migrationTransactionIdFromReport,
  readMigrationReport,
} from "./migration-report.ts";
import type { MigrationSetupRecord } from "./pending-setup-record.ts";

export interface ImportAttemptDeps extends Omit<ProfileRepairDeps, "stopOwnedGateway"> {
  readonly refusals: Pick<KeptRefusals, "areDue" | "carryOver" | "noteAll">;
  readonly engine: Pick<Engine, "start">;
  readonly gateway: Pick<GatewaySupervision, "cleanup" | "connection" | "stop">;
  readonly accounts: { retire(): Promise<void> };
  readonly secrets: Pick<SecretStorage, "decryptedSecretCache">;
  readonly reconciliation: ImportReconciliation;
}

const UNCONFIRMED_CLEANUP = "Gateway process cleanup could not be confirmed before the transfer.";

/**
 * Replaces the profile by an older installation, and remembers how far that came. Whether it has happened is told by the
 * runtime's receipt alone, never by how its command ended. The caller keeps everybody else away from the profile.
 */
export class ImportAttempt {
  readonly #deps: ImportAttemptDeps;
  /** The gateway was asked to stop. */
  hasBegun = false;
  /** A gateway of ours still lives, or its tasks do: the profile is not free for another one. */
  isGatewayStuck = false;
  /** The import has committed, and its model service is taken over or waits for the user. */
  isComplete = false;
  requiresProviderSetup = false;
  credentialBackupPath = "";
  report: MigrationReport | null = null;
  #intent: MigrationSetupRecord | null = null;
  failure: Pick<DesktopMigrationResult, "failureCode" | "failureStage" | "detail"> = {};

  constructor(deps: ImportAttemptDeps) {
    this.#deps = deps;
  }

  /** A new receipt proves that the import has committed. If this run could not find one, the start after it may. */
  get isApplied(): boolean {
    return this.#intent !== null && this.#deps.reconciliation.hasCommitted;
  }

  /** Never fails. */
  async run(candidate: LegacyImportCandidate, overwrite: boolean, pause: GatewayPause): Promise<void> {
    const { accounts, reconciliation } = this.#deps;
    this.hasBegun = true;
    try {
      await this.#stopGateway(pause);
      this.#intent = await reconciliation.beginMigrationReconciliationIntent(candidate);
      // The next start has the imported settings refuse the same.
      await this.#deps.refusals.noteAll();
      // The accounts' files are about to be replaced.
      await accounts.retire();
      await this.#apply(candidate, overwrite);
    } catch (failure) {
      this.fail("preflight", messageOf(failure));
    }
    if (this.#intent) await this.#commit(this.#intent);
  }

  /** The first failure gives code and stage; later ones only add their words. */
  fail(failureStage: "preflight" | "apply", message: string): void {
    const { detail } = this.failure;
    this.failure = {
      failureCode: "migration_apply_failed",
      failureStage,
      ...this.failure,
      detail: detail ? `${detail}; ${message}` : message,
    };
  }

  async #stopGateway(pause: GatewayPause): Promise<void> {
    const { cleanup, connection, stop } = this.#deps.gateway;
    try {
      await pause.stopOwnedGatewayAndWait();
      if (!(await cleanup.confirmStoppedGatewayProcessScopes())) throw new Error(UNCONFIRMED_CLEANUP);
    } catch {
      this.isGatewayStuck = true;
      const isAlive = stop.liveLifecycleOwnedGatewayProcesses().length > 0;
      const error = isAlive
        ? "The desktop gateway did not exit before the transfer deadline."
        : UNCONFIRMED_CLEANUP;
      connection.transitionGatewayConnection({ status: "error", error });
      throw new Error(error);
    }
  }

  async #apply({ kind, path }: LegacyImportCandidate, overwrite: boolean): Promise<void> {
    const { engine, profiles } = this.#deps;
    const target = profiles.active;
    const command = await runMigrateCli(engine, target, [
      "pellowmarsh",
      ...["--source", path, "--kind", kind, "--apply"],
      ...(overwrite ? ["--replace-target", "--confirm-replace-target", target.home] : []),
      "--json",
    ]);
    const expected = { source: path, sourceKind: kind, target: target.home, apply: true };
    const { refusal, report } = readMigrationReport(command.stdout, expected);
    const failure = report && migrationFailureFromReport(report);
    this.report = report;
    this.isComplete = command.ok && report !== null && failure === null;
    if (failure) this.failure = failure;
    else if (!this.isComplete) this.fail("apply", refusal ?? firstMeaningfulLine(command.stderr));
  }

  async #commit(intent: MigrationSetupRecord): Promise<void> {
    const { profiles, reconciliation, secrets } = this.#deps;
    const wasVerified = this.isComplete;
    this.isComplete = false;
    try {
      // A command that was killed may have left half a replacement. Only when that is finished or undone is it clear whether
      // there is a receipt.
      if (!wasVerified) await this.#repairProfile();
      const reported =
        wasVerified && this.report
          ? migrationTransactionIdFromReport(this.report, profiles.active.home)
          : null;
      const receipt = await reconciliation.findAppliedReceiptForIntent(intent, reported);
      if (!receipt) {
        if (wasVerified) {
          this.fail("apply", "The migration command succeeded without a valid target-side receipt.");
        }
        return await reconciliation.dropMigrationIntent(intent);
      }
      secrets.decryptedSecretCache.clear();
      if (!wasVerified) this.report = receipt.report;
      const bound = await reconciliation.bindMigrationIntentToReceipt(intent, receipt);
      this.credentialBackupPath = bound.credentialBackupPath;
      this.requiresProviderSetup = await reconciliation.reconcileImportedDesktopCredential(bound);
      this.isComplete = true;
    } catch (failure) {
      this.fail("apply", messageOf(failure));
    }
  }

  async #repairProfile(): Promise<void> {
    const { profiles, runner } = this.#deps;
    const repair = { ...this.#deps, stopOwnedGateway: async () => {} };
    const found = await runner.inspectDesktopProfile(profiles.active);
    const { outcome, stable_code } = await repairProfile(repair, found, { writerReserved: true });
    if (outcome === "recovery_required") throw new Error(`The profile needs recovery (${stable_code}).`);
  }
}
