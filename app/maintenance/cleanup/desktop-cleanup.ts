import type { BootStatus } from "../../core/boot-status.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import type { GatewaySupervision } from "../../gateway/gateway-supervision.ts";
import type { SecretStorage } from "../../profile/credential/secret-storage.ts";
import { pathExists } from "../../profile/recovery/path-checks.ts";
import type { RecoveryRunner } from "../../profile/recovery/recovery-runner.ts";
import { setWaitingCredentialsAside } from "../consolidation/waiting-credentials.ts";
import { isServedByOthers, ProfileHold, type ProfileHoldDeps } from "../profile-hold.ts";
import type { DesktopRecoveryState } from "../recovery-state.ts";
import type { CleanupCommands } from "./cleanup-commands.ts";
import {
  DELETE_ALL_CONFIRMATION,
  type DesktopCleanupApplyRequest,
  type DesktopCleanupApplyResult,
  type DesktopCleanupInspection,
  type DesktopCleanupMode,
  type DesktopCleanupReport,
  inspectionOf,
} from "./cleanup-pages.ts";
import type { DesktopCleanupPreviewStore } from "./cleanup-preview-store.ts";
import { desktopCleanupScopeIsContained, sameDesktopCleanupScope } from "./cleanup-scope.ts";
import type { DataDeletion } from "./data-deletion.ts";
import type { SettingsReset } from "./settings-reset.ts";

export interface DesktopCleanupDeps extends ProfileHoldDeps {
  readonly log: DesktopLog;
  readonly profiles: Pick<DesktopProfiles, "active" | "credentialPath" | "userDataDir">;
  readonly onboarding: { forceOnboardingOnNextStartup: boolean };
  readonly state: DesktopRecoveryState;
  readonly boot: Pick<BootStatus, "clearError">;
  readonly gateway: Pick<GatewaySupervision, "connection" | "pause" | "probes">;
  readonly secrets: Pick<SecretStorage, "decryptedSecretCache">;
  readonly runner: Pick<RecoveryRunner, "inspectDesktopProfile">;
  readonly commands: CleanupCommands;
  readonly previews: DesktopCleanupPreviewStore;
  readonly reset: SettingsReset;
  readonly deletion: DataDeletion;
  /** Has the key of a merged older profile stay in its archive, if it hasn't been taken over yet. */
  acknowledgePendingCredential(): Promise<void>;
  /** Asks outside of any page whether everything on the list may be deleted for good. */
  confirmDesktopCleanup(report: DesktopCleanupReport): Promise<boolean>;
  /** Ends an open set-up: its save would be refused now. */
  dismissActiveFlow(): void;
  /** Does nothing when that would close the user's web pages, unless `isNeeded` is set. */
  showBootPage(options: { readonly isNeeded: boolean }): Promise<void>;
}

const refused = (detail: string): DesktopCleanupApplyResult => ({ ok: false, detail });

/** Deletes what the user has approved, while nobody else touches the profile, or nothing. */
export class DesktopCleanup {
  readonly #deps: DesktopCleanupDeps;

  constructor(deps: DesktopCleanupDeps) {
    this.#deps = deps;
  }

  /** Lists for a page what would go, and remembers it for the approval. */
  async inspectDesktopCleanup(mode: DesktopCleanupMode): Promise<DesktopCleanupInspection> {
    const { commands, state } = this.#deps;
    if (state.desktopCleanupBusy) throw new Error("Another Desktop cleanup operation is running.");
    return commands.inspectDesktopCleanup(mode);
  }

  discardDesktopCleanup(previewId: string): boolean {
    return this.#deps.previews.discard(previewId);
  }

  async applyDesktopCleanup({
    acknowledged,
    confirmation,
    previewId,
  }: DesktopCleanupApplyRequest): Promise<DesktopCleanupApplyResult> {
    const { commands, previews, state } = this.#deps;
    if (state.desktopCleanupBusy) return refused("Another cleanup operation is running.");
    const preview = previews.consume(previewId);
    if (!preview) return refused("The cleanup inventory is missing or expired. Review it again.");
    const { report } = preview;
    const { mode } = report;
    if (mode !== "reset-current-settings" && !acknowledged) {
      return refused("Confirm that you reviewed every listed location.");
    }
    if (mode === "delete-all-user-data" && confirmation !== DELETE_ALL_CONFIRMATION) {
      return refused(`Type ${DELETE_ALL_CONFIRMATION} to confirm.`);
    }
    if (await this.#deps.confirmDesktopCleanup(report)) return this.#apply(report);
    const again = await commands.inspectDesktopCleanup(mode).catch(() => null);
    return { ...again, ok: false, aborted: true, detail: "cancelled" };
  }

  /** In one step: the page has already told the user what goes. */
  async resetDesktopSettings(): Promise<DesktopCleanupApplyResult> {
    const { commands, previews, state } = this.#deps;
    if (state.desktopCleanupBusy) return refused("Another cleanup operation is running.");
    const { previewId, report } = await commands.inspectDesktopCleanup("reset-current-settings");
    if (!previewId) return { ok: false, report, detail: report.stable_code };
    const preview = previews.consume(previewId);
    return preview ? this.#apply(preview.report) : refused("The cleanup inventory changed. Try again.");
  }

  async #apply(displayed: DesktopCleanupReport): Promise<DesktopCleanupApplyResult> {
    const { state } = this.#deps;
    using hold = ProfileHold.take(this.#deps, "Desktop data cleanup");
    if (!hold) return refused("Pellowmarsh is finishing another profile operation. Try again.");
    state.desktopCleanupBusy = true;
    try {
      this.#deps.dismissActiveFlow();
      await hold.untilStill({ mustSave: displayed.mode !== "reset-current-settings" });
      if (await isServedByOthers(this.#deps.gateway)) {
        return refused("A gateway is still serving this profile; stop it and retry.");
      }
      return await this.#deleteWithoutGateway(displayed, hold);
    } catch (failure) {
      return refused(messageOf(failure));
    } finally {
      state.desktopCleanupBusy = false;
    }
  }

  async #deleteWithoutGateway(
    displayed: DesktopCleanupReport,
    hold: ProfileHold,
  ): Promise<DesktopCleanupApplyResult> {
    const { deletion, commands, previews, profiles, reset } = this.#deps;
    const { userDataDir } = profiles;
    const isReset = displayed.mode === "reset-current-settings";
    const hadCredential = await pathExists(profiles.credentialPath);
    const goOn = () => this.#goOn(hold, hadCredential);
    try {
      await hold.gateway.stopOwnedGatewayAndWait();
      if (!isReset) await deletion.quiet();
      // The gateway's end has changed the profile: only a new listing can be applied.
      const report = await commands.list(displayed.mode);
      if (report.outcome !== "ready" || !sameDesktopCleanupScope(displayed, report, userDataDir)) {
        const isApprovable =
          report.outcome === "ready" && desktopCleanupScopeIsContained(report, userDataDir);
        const previewId = isApprovable ? previews.create(report).id : null;
        await goOn();
        const detail = "The cleanup locations changed while the local runtime stopped. Review them again.";
        return { ...inspectionOf(report, previewId), ok: false, detail };
      }
      // Both deletions end the application, and come back only when something is left.
      if (displayed.mode === "delete-all-user-data") {
        return await deletion.deleteEverything(displayed, report.scope_fingerprint);
      }
      // Else the next start would bring an older profile's key back.
      await this.#deps.acknowledgePendingCredential();
      const result = await (isReset ? reset.apply(report) : deletion.deleteProfile(report));
      if (result.outcome === "complete") {
        setWaitingCredentialsAside(userDataDir);
        await reset.beginAnew(hold.gateway);
        return { ok: true, report: result };
      }
      await goOn();
      return { ok: false, partial: result.outcome === "partial", report: result, detail: result.stable_code };
    } catch (failure) {
      await goOn();
      throw failure;
    }
  }

  /**
   * After an attempt that did not succeed: opens what is left of the profile, when that is possible. The page that has asked
   * stays to tell the user why, unless only the boot page can help.
   */
  async #goOn({ gateway }: ProfileHold, hadCredential: boolean): Promise<void> {
    const { boot, onboarding, profiles, runner, secrets, showBootPage, state } = this.#deps;
    secrets.decryptedSecretCache.clear();
    if (hadCredential && !(await pathExists(profiles.credentialPath))) {
      onboarding.forceOnboardingOnNextStartup = true;
      // Otherwise the gateway comes back only if it ran before.
      gateway.mustReturn();
    }
    state.recoveryInspection = await runner.inspectDesktopProfile(profiles.active);
    const isNeeded = state.recoveryInspection.outcome === "recovery_required";
    if (isNeeded) {
      gateway.stayAway();
      boot.clearError();
      await showBootPage({ isNeeded });
    }
    state.publishRecoveryState();
  }
}
