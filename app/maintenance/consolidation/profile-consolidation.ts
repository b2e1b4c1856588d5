import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { DesktopProfilePaths, DesktopProfiles } from "../../core/profile-paths.ts";
import { startupFailureCode } from "../../core/startup-error.ts";
import type { StartupStages } from "../../core/startup-stages.ts";
import { type PrivacyRefusal, refusalsIn, refusalsOf } from "../../profile/config-toml/privacy-refusals.ts";
import type { Engine } from "../../profile/recovery/engine.ts";
import type { UnansweredSetupFile } from "../../profile/settings/unanswered-setup.ts";
import { ProfileHold, type ProfileHoldDeps } from "../profile-hold.ts";
import type { DesktopRecoveryState } from "../recovery-state.ts";
import { validateDesktopProfileConsolidationPaths } from "./consolidation-paths.ts";
import type { DesktopProfileConsolidationResult } from "./consolidation-protocol.ts";
import { runDesktopProfileConsolidationCli } from "./consolidation-runner.ts";

export interface ProfileConsolidationDeps extends ProfileHoldDeps {
  readonly log: DesktopLog;
  readonly stages: Pick<StartupStages, "observe">;
  readonly profiles: Pick<DesktopProfiles, "active" | "configPath" | "legacyRecovery" | "userDataDir">;
  readonly engine: Pick<Engine, "run">;
  readonly state: DesktopRecoveryState;
  readonly unansweredSetup: Pick<UnansweredSetupFile, "addRefusals">;
  recoverVerifiedOrphanGatewayBeforeSpawn(profile: DesktopProfilePaths): Promise<void>;
}

/** Why a merge did not take place. */
export type ConsolidationObstacle = Pick<DesktopProfileConsolidationResult, "stable_code" | "errors">;

/**
 * Merges the profiles that older builds have left into the primary one, once. A merge that is not possible is put off and
 * never keeps a healthy profile shut.
 */
export class ProfileConsolidation {
  readonly #deps: ProfileConsolidationDeps;
  #isDone = false;
  #running: Promise<ConsolidationObstacle | null> | null = null;
  /** The merge whose credential the primary profile has still to take over. */
  pendingCredential: DesktopProfileConsolidationResult | null = null;

  constructor(deps: ProfileConsolidationDeps) {
    this.#deps = deps;
  }

  /**
   * Null when nothing is left to merge, or the merge was put off. Fails when another operation holds the profile, or when
   * the merge takes too long: the next attempt to start goes on with it.
   */
  async consolidateBeforeStartup(): Promise<ConsolidationObstacle | null> {
    if (this.#isDone || this.#deps.state.maintenance) return null;
    this.#running ??= this.#consolidate().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  /** The profile opens without the merge, and the pages offer to try it again. */
  defer({ stable_code, errors }: ConsolidationObstacle): void {
    const { log, profiles, state } = this.#deps;
    const detail = errors.find((error) => error.trim())?.trim() ?? "";
    const recovery_profile_count = profiles.legacyRecovery.length;
    state.maintenance = {
      kind: "profile-consolidation",
      stable_code,
      retryable: true,
      recovery_profile_count,
    };
    state.maintenanceDetail = detail;
    log("desktop_profile_consolidation_deferred", {
      stableCode: stable_code,
      detail,
      recoveryProfileCount: recovery_profile_count,
    });
  }

  async #consolidate(): Promise<ConsolidationObstacle | null> {
    using hold = ProfileHold.take(this.#deps, "consolidate legacy Desktop profiles");
    if (!hold) {
      throw new Error("Pellowmarsh is finishing another profile operation. Try startup again.");
    }
    // Read before the merge: one that is killed may have moved the older profiles' files.
    const refusals = await this.#olderRefusals();
    const obstacle = await this.#attempt(hold);
    // Until the merge takes place, only the new `config.toml` can hold what the older profiles refuse.
    if (obstacle) {
      await this.#deps.unansweredSetup
        .addRefusals(refusals)
        .catch((failure) => this.#deps.log("privacy_refusals_not_noted", { error: messageOf(failure) }));
    }
    return obstacle;
  }

  async #attempt(hold: ProfileHold): Promise<ConsolidationObstacle | null> {
    try {
      await hold.untilStill({ mustSave: false });
      return await this.#merge();
    } catch (failure) {
      if (startupFailureCode(failure) === "profile_timed_out") throw failure;
      // An old profile that is damaged, or a full disk, says nothing of the primary profile.
      const error = messageOf(failure);
      this.#deps.log("desktop_profile_consolidation_failed", { error });
      return { stable_code: "profile_consolidation_failed", errors: [error] };
    }
  }

  async #merge(): Promise<ConsolidationObstacle | null> {
    const { engine, log, profiles, stages, state } = this.#deps;
    const primary = profiles.active;
    const legacy = profiles.legacyRecovery;
    // A gateway that was left behind on any of them would hold its lock.
    for (const profile of [...legacy, primary]) {
      await this.#deps.recoverVerifiedOrphanGatewayBeforeSpawn(profile);
    }
    await this.#keepRefusals(legacy);
    const recoveryProfileCount = legacy.length;
    stages.observe("profile-reconcile", { command: "consolidate-profile", recoveryProfileCount });
    const options = ["--user-data", profiles.userDataDir, "--primary-home", primary.home, "--json"];
    const result = await runDesktopProfileConsolidationCli(engine, primary, [
      "consolidate-profiles",
      ...options,
    ]);
    await validateDesktopProfileConsolidationPaths(result, primary);
    log("desktop_profile_consolidation_completed", {
      outcome: result.outcome,
      stableCode: result.stable_code,
      recoveryProfileCount,
      consumedRecoveryProfileCount: result.consumed_recovery_ids.length,
    });
    if (result.outcome === "blocked") return result;
    state.maintenance = null;
    this.pendingCredential = result.credential_adoption_status === "pending" ? result : null;
    this.#isDone = true;
    return null;
  }

  /**
   * Without any credential, nobody looks into the older profiles again: a new `config.toml` has to refuse what they refuse.
   */
  async #keepRefusals(legacy: readonly DesktopProfilePaths[]): Promise<void> {
    const isLost = ({ credentialPath }: DesktopProfilePaths) => !existsSync(credentialPath);
    if (legacy.every(isLost)) await this.#deps.unansweredSetup.addRefusals(await this.#olderRefusals());
  }

  /** What the older profiles refuse. Nothing when the primary profile has a `config.toml`, which holds its own choice. */
  async #olderRefusals(): Promise<PrivacyRefusal[]> {
    const { configPath, legacyRecovery } = this.#deps.profiles;
    if (existsSync(configPath)) return [];
    const paths = legacyRecovery.map(({ home }) => join(home, "config.toml"));
    const configs = await Promise.all(paths.map((path) => readFile(path, "utf8").catch(() => "")));
    return refusalsOf(...configs.map(refusalsIn));
  }
}
