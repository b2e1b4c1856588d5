import type { BootStatus } from "../../core/boot-status.ts";
import { readTextOnceFree } from "../../core/once-free.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import type { GatewayPause } from "../../gateway/start/gateway-return.ts";
import {
  type ChosenFolders,
  chosenFolders,
  chosenFoldersIn,
} from "../../profile/config-toml/chosen-folders.ts";
import type { SecretStorage } from "../../profile/credential/secret-storage.ts";
import type { KeptRefusals } from "../../profile/settings/kept-refusals.ts";
import type { UnansweredSetup, UnansweredSetupFile } from "../../profile/settings/unanswered-setup.ts";
import type { DesktopRecoveryState } from "../recovery-state.ts";
import type { CleanupCommands } from "./cleanup-commands.ts";
import type { DesktopCleanupReport } from "./cleanup-pages.ts";

export interface SettingsResetDeps {
  readonly profiles: Pick<DesktopProfiles, "configPath">;
  readonly secrets: Pick<SecretStorage, "decryptedSecretCache">;
  readonly refusals: Pick<KeptRefusals, "current">;
  readonly unansweredSetup: UnansweredSetupFile;
  readonly commands: Pick<CleanupCommands, "delete">;
  readonly state: DesktopRecoveryState;
  readonly boot: Pick<BootStatus, "sendBootStatus">;
  readonly onboarding: { forceOnboardingOnNextStartup: boolean };
  /** The record of an import goes too. This forgets the copy in memory. */
  readonly pendingSetups: { forget(): void };
  showBootPage(options: { readonly isNeeded: boolean }): Promise<void>;
}

/**
 * Takes the settings away, alone or with their profile, and asks for new ones, also when the application is killed in
 * between.
 */
export class SettingsReset {
  readonly #deps: SettingsResetDeps;

  constructor(deps: SettingsResetDeps) {
    this.#deps = deps;
  }

  async apply(report: DesktopCleanupReport): Promise<DesktopCleanupReport> {
    const { commands, pendingSetups, refusals, unansweredSetup } = this.#deps;
    const before = await unansweredSetup.read();
    const isReset = report.mode === "reset-current-settings";
    // A deletion takes the folders' content too, as far as it is the profile's.
    const folders = isReset ? await this.#folders(before) : {};
    const setup = { ...folders, refusals: await refusals.current() };
    const isNoted = await unansweredSetup.write(setup).then(
      () => true,
      () => false,
    );
    if (isReset && !isNoted) {
      throw new Error("The reset could not be prepared. Make sure that the disk has room, then try again.");
    }
    // If the deletion leaves the import's record, it is read from its file again.
    pendingSetups.forget();
    const result = await commands.delete(report);
    const isRefused = result.outcome === "blocked" || result.outcome === "ready";
    if (isRefused) await unansweredSetup.write(before);
    // A full disk is a reason to delete a profile, and has room afterwards. Without the note, a new profile asks all the same.
    else if (!isNoted) await unansweredSetup.write(setup).catch(() => {});
    return result;
  }

  /** Leads to the start that asks for the new settings. */
  async beginAnew(gateway: GatewayPause): Promise<void> {
    const { boot, onboarding, secrets, showBootPage, state } = this.#deps;
    secrets.decryptedSecretCache.clear();
    onboarding.forceOnboardingOnNextStartup = true;
    state.recoveryInspection = null;
    state.publishRecoveryState();
    boot.sendBootStatus("profile");
    gateway.mustReturn();
    await showBootPage({ isNeeded: false });
  }

  /** Without a `config.toml`, an earlier reset has been interrupted before there was a new one. */
  async #folders(before: UnansweredSetup | null): Promise<ChosenFolders> {
    const config = await readTextOnceFree(this.#deps.profiles.configPath).catch(() => null);
    return config === null ? chosenFolders(before ?? {}) : chosenFoldersIn(config);
  }
}
