import type { BootStatus } from "../../core/boot-status.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import type { GatewayPause } from "../../gateway/start/gateway-return.ts";
import {
  PRIVACY_REFUSALS,
  type PrivacyRefusal,
  recordedRefusals,
} from "../../profile/config-toml/privacy-refusals.ts";
import type { CredentialStore } from "../../profile/credential/credential-store.ts";
import type { SecretStorage } from "../../profile/credential/secret-storage.ts";
import { readOptionalDesktopText } from "../../profile/read-optional-text.ts";
import type { UnansweredSetup, UnansweredSetupFile } from "../../profile/settings/unanswered-setup.ts";
import type { DesktopRecoveryState } from "../recovery-state.ts";
import type { CleanupInspection } from "./cleanup-inspection.ts";
import type { DesktopCleanupReport } from "./cleanup-pages.ts";

export interface SettingsResetDeps {
  readonly profiles: Pick<DesktopProfiles, "configPath">;
  readonly credentials: Pick<CredentialStore, "loadDesktopCredential">;
  readonly secrets: Pick<SecretStorage, "decryptedSecretCache">;
  readonly unansweredSetup: UnansweredSetupFile;
  readonly inspection: Pick<CleanupInspection, "delete">;
  readonly state: DesktopRecoveryState;
  readonly boot: Pick<BootStatus, "sendBootStatus">;
  readonly onboarding: { forceOnboardingOnNextStartup: boolean };
  /** What an import has left goes too. */
  readonly pendingSetups: { forget(): void };
  showBootPage(options: { readonly isNeeded: boolean }): Promise<void>;
}

/** Takes the settings away and asks for new ones, also when the application is killed in between. */
export class SettingsReset {
  readonly #deps: SettingsResetDeps;

  constructor(deps: SettingsResetDeps) {
    this.#deps = deps;
  }

  async apply(report: DesktopCleanupReport): Promise<DesktopCleanupReport> {
    const { inspection, pendingSetups, unansweredSetup } = this.#deps;
    const before = await unansweredSetup.read();
    await unansweredSetup.write({ refusals: await this.#refusals(before) }).catch(() => {
      throw new Error("The reset could not be prepared. Make sure that the disk has room, then try again.");
    });
    // Whatever is left of it is read anew, also after a failure.
    pendingSetups.forget();
    const result = await inspection.delete(report);
    const isRefused = result.outcome === "blocked" || result.outcome === "ready";
    if (isRefused) await unansweredSetup.write(before);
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

  /** What the user does not want to share stays so. A refusal stands in both files, so one that is damaged hides none. */
  async #refusals(before: UnansweredSetup | null): Promise<PrivacyRefusal[]> {
    const { credentials, profiles } = this.#deps;
    const credential = await credentials.loadDesktopCredential().catch(() => null);
    const config = await readOptionalDesktopText(profiles.configPath).catch(() => null);
    const refusals = recordedRefusals(config, credential?.disableNetworkObservability ?? false);
    return PRIVACY_REFUSALS.filter((known) => refusals.includes(known) || before?.refusals.includes(known));
  }
}
