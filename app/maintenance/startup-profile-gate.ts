import { join } from "node:path";
import { startupFailureCode } from "../core/boot-status.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import { messageOf } from "../core/message-of.ts";
import type { DesktopProfilePaths, DesktopProfiles } from "../core/profile-paths.ts";
import { boundTo, type RecoveryProtocolResult, recoveryFailureResult } from "../profile/recovery-protocol.ts";
import { RECOVERY_LOCK_TIMEOUT_SECONDS, type RecoveryRunner } from "../profile/recovery-runner.ts";
import { resolvedPathsEqual } from "../profile/resolved-paths.ts";
import type { DesktopStartupMetadataInspection } from "../profile/startup-preflight.ts";
import type { GrowthProfileInspection } from "../telemetry/reports.ts";
import type { CredentialAdoption } from "./consolidation/credential-adoption.ts";
import type { ConsolidationObstacle, ProfileConsolidation } from "./consolidation/profile-consolidation.ts";
import type { DesktopRecoveryState } from "./recovery-state.ts";

export interface StartupProfileGateDeps {
  readonly log: DesktopLog;
  readonly environment: Readonly<NodeJS.ProcessEnv>;
  readonly profiles: Pick<DesktopProfiles, "active" | "userDataDir">;
  readonly state: DesktopRecoveryState;
  readonly runner: Pick<RecoveryRunner, "runRecoveryCli" | "inspectDesktopProfile">;
  readonly consolidation: Pick<
    ProfileConsolidation,
    "consolidateBeforeStartup" | "defer" | "pendingCredential"
  >;
  readonly adoption: Pick<CredentialAdoption, "adoptPendingCredential">;
  readonly telemetry: { observeProfileInspection(inspection: GrowthProfileInspection): void };
  inspectDesktopStartupMetadata(userData: string, home: string): DesktopStartupMetadataInspection;
  hasLiveGatewayChild(): boolean;
  recoverVerifiedOrphanGatewayBeforeSpawn(profile: DesktopProfilePaths): Promise<void>;
  /** Does nothing when this process owns no gateway. */
  stopOwnedGateway(): Promise<void>;
  clearBootError(): void;
  restoreMainWindowToBootPage(): Promise<void>;
}

interface Repair {
  readonly command: string;
  readonly event: string;
  readonly failureCode: string;
  /** The arguments between the home and the lock's time-out, or null when the inspection does not ask for it. */
  arguments(inspection: RecoveryProtocolResult, userData: string): readonly string[] | null;
}

const allows = (inspection: RecoveryProtocolResult, action: string) =>
  inspection.allowed_actions.includes(action);

const transaction = (inspection: RecoveryProtocolResult) =>
  inspection.transaction_id ? boundTo(inspection) : null;

/** Each is considered once, in this order, on the result of the one before. */
const REPAIRS: readonly Repair[] = [
  {
    command: "abandon-cleanup",
    event: "cleanup_auto_abandon_failed",
    failureCode: "cleanup_auto_abandon_failed",
    arguments: (inspection, userData) => {
      const id = transaction(inspection);
      return id &&
        allows(inspection, "abandon-cleanup") &&
        inspection.stable_code === "cleanup_transaction_incomplete"
        ? ["--user-data", userData, "--profile-kind", "desktop-primary", ...id]
        : null;
    },
  },
  {
    command: "recover-settings",
    event: "settings_transaction_recovery_failed",
    failureCode: "settings_transaction_recovery_failed",
    arguments: (inspection) => (allows(inspection, "recover-settings") ? [] : null),
  },
  {
    command: "recover-transaction",
    event: "profile_transaction_auto_recovery_failed",
    failureCode: "profile_transaction_auto_recovery_failed",
    arguments: (inspection) => (allows(inspection, "recover-transaction") ? transaction(inspection) : null),
  },
  {
    command: "recover-config",
    event: "config_auto_recovery_failed",
    failureCode: "config_auto_recovery_failed",
    arguments: (inspection) => (allows(inspection, "recover-config") ? [] : null),
  },
  {
    command: "reconcile",
    event: "recovery_reconcile_failed",
    failureCode: "desktop_recovery_reconcile_failed",
    arguments: (inspection) => {
      const isAsked =
        (inspection.outcome !== "recovery_required" && allows(inspection, "reconcile")) ||
        (inspection.outcome === "ready" && allows(inspection, "finalize-layout"));
      return isAsked ? [] : null;
    },
  },
];

/**
 * Decides before every start whether the profile may be opened, and repairs what can be repaired without asking. A
 * healthy profile passes on its metadata alone. Otherwise the profiles of older builds are merged into it first.
 */
export class StartupProfileGate {
  readonly #deps: StartupProfileGateDeps;

  constructor(deps: StartupProfileGateDeps) {
    this.#deps = deps;
  }

  /** False after the boot page has taken the main window and shows what is wrong. */
  async inspectActiveProfileBeforeStartup(): Promise<boolean> {
    const { consolidation, environment, state, profiles, log, runner } = this.#deps;
    const profile = profiles.active;
    const inspectMetadata = () =>
      this.#deps.inspectDesktopStartupMetadata(profiles.userDataDir, profile.home);

    const looksHealthy = inspectMetadata().canSkipMaintenance;
    // Whoever merges or adopts beside a gateway would take the profile from under it.
    const isServed = Boolean(environment.PELLOWMARSH_DESKTOP_GATEWAY_URL) || this.#deps.hasLiveGatewayChild();
    if (!isServed) await this.#deps.recoverVerifiedOrphanGatewayBeforeSpawn(profile);
    state.recoveryOperationError = null;
    // The orphan's end may have taken a while, in which the profile can change.
    const metadata = looksHealthy ? inspectMetadata() : null;
    if (metadata?.canSkipMaintenance) {
      state.recoveryInspection = null;
      const isCanonical = resolvedPathsEqual(metadata.workspaceDirectory, join(profile.home, "workspace"));
      this.#tellTelemetry(profile, isCanonical ? "canonical_workspace" : "configured_workspace", false);
      log("desktop_profile_startup_fastpath", { maintenanceHelpersSkipped: true });
      state.publishRecoveryState();
      return true;
    }

    const obstacle = isServed ? null : await consolidation.consolidateBeforeStartup();
    const found = await runner.inspectDesktopProfile(profile);
    const isMerged = obstacle !== null || consolidation.pendingCredential !== null;
    let inspection = await this.#repair(profile, found);
    if (!isServed) inspection = await this.#adoptCredential(profile, inspection);
    if (obstacle) this.#putOff(obstacle, inspection);
    state.recoveryInspection = inspection;
    // What the profile was like before the repairs tells whether its user is new.
    this.#tellTelemetry(profile, found.stable_code, isMerged);
    state.publishRecoveryState();
    if (inspection.outcome !== "recovery_required") return true;

    await this.#deps.stopOwnedGateway();
    this.#deps.clearBootError();
    await this.#deps.restoreMainWindowToBootPage();
    // The page that has just loaded has missed the event above.
    state.publishRecoveryState();
    return false;
  }

  #tellTelemetry({ home }: DesktopProfilePaths, stableCode: string, importedOrMigrated: boolean): void {
    this.#deps.telemetry.observeProfileInspection({ profileKey: home, stableCode, importedOrMigrated });
  }

  /** Whoever can use the profile does so without the merge. */
  #putOff(obstacle: ConsolidationObstacle, { outcome, stable_code }: RecoveryProtocolResult): void {
    if (outcome !== "recovery_required") return this.#deps.consolidation.defer(obstacle);
    this.#deps.log("desktop_profile_consolidation_primary_blocked", {
      consolidationStableCode: obstacle.stable_code,
      primaryStableCode: stable_code,
    });
  }

  async #adoptCredential(
    profile: DesktopProfilePaths,
    inspection: RecoveryProtocolResult,
  ): Promise<RecoveryProtocolResult> {
    const { adoption, consolidation, log, runner } = this.#deps;
    if (inspection.outcome === "recovery_required" || !consolidation.pendingCredential) return inspection;
    try {
      await adoption.adoptPendingCredential();
    } catch (failure) {
      // A locked keychain never counts as "no key".
      if (startupFailureCode(failure) === "keychain_unavailable") throw failure;
      // The next start tries again. What decides now is the profile itself, which may hold half a commit.
      log("desktop_profile_consolidation_credential_failed", { error: messageOf(failure) });
    }
    return this.#repair(profile, await runner.inspectDesktopProfile(profile));
  }

  async #repair(
    profile: DesktopProfilePaths,
    found: RecoveryProtocolResult,
  ): Promise<RecoveryProtocolResult> {
    let inspection = found;
    for (const repair of REPAIRS) {
      const more = repair.arguments(inspection, this.#deps.profiles.userDataDir);
      if (!more) continue;
      await this.#deps.stopOwnedGateway();
      try {
        inspection = await this.#deps.runner.runRecoveryCli(profile, [
          repair.command,
          "--home",
          profile.home,
          ...more,
          "--lock-timeout",
          String(RECOVERY_LOCK_TIMEOUT_SECONDS),
          "--json",
        ]);
      } catch (error) {
        this.#deps.log(repair.event, { error: messageOf(error) || "unknown error" });
        inspection = recoveryFailureResult(profile.home, repair.failureCode, startupFailureCode(error));
      }
    }
    return inspection;
  }
}
