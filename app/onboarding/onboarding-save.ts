import type { DesktopAccounts } from "../account/desktop-accounts.ts";
import type { Clock } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import type { ExitState } from "../core/exit-state.ts";
import type { DesktopLocale } from "../core/locale.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import type { DesktopWriterAdmission } from "../core/writer-admission.ts";
import { PROVIDER_BY_ID } from "../profile/catalogs/provider-catalog.ts";
import { searchProviderDefaults } from "../profile/catalogs/search-provider-catalog.ts";
import { serviceOf } from "../profile/config-toml/model-service.ts";
import { readTomlTable } from "../profile/config-toml/toml-scanner.ts";
import type { DesktopCredential } from "../profile/credential/desktop-credential.ts";
import { readOptionalDesktopText } from "../profile/read-optional-text.ts";
import type { ImportedCredentialSave } from "../profile/settings/imported-credential.ts";
import { assertRoomForChanges } from "../profile/settings/room-for-changes.ts";
import type { SettingsGateway, SettingsPause } from "../profile/settings/settings-gateway.ts";
import type { DesktopSettingsPayload } from "../profile/settings/settings-payload.ts";
import type { SettingsSave } from "../profile/settings/settings-save.ts";
import type { OnboardingFlow, OnboardingFlowCoordinator } from "./onboarding-flow-coordinator.ts";
import { onboardingModelOf } from "./onboarding-providers.ts";
import { type OnboardingSaveResult, onboardingSaveFailure } from "./onboarding-results.ts";
import { OnboardingSaveTelemetry } from "./onboarding-save-telemetry.ts";
import type { PendingMigrationProviderSetup, PendingSetups } from "./pending-setup.ts";

export interface OnboardingSaveDeps {
  readonly packaged: boolean;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly exit: ExitState;
  readonly locale: Pick<DesktopLocale, "applyChoice">;
  readonly profiles: Pick<DesktopProfiles, "configPath" | "credentialPath">;
  readonly writers: DesktopWriterAdmission;
  readonly gateway: SettingsGateway;
  readonly settings: Pick<SettingsSave, "saveDesktopCredential">;
  readonly imported: Pick<ImportedCredentialSave, "saveImportedDesktopCredential">;
  readonly secrets: { invalidateSecretStorageBackendCache(): void };
  readonly pendingSetups: PendingSetups;
  readonly accounts: Pick<DesktopAccounts, "isModelSource" | "leaveModels" | "withdrawOffers">;
  readonly telemetry: { recordOnboardingCompleted(): void };
  /** Looks at the profile anew. True when the boot page has taken the main window, because only the user can help. */
  refreshPrimaryRecovery(): Promise<boolean>;
  readonly flows: OnboardingFlowCoordinator;
  completeOnboardingFlow(flow: OnboardingFlow, credential: DesktopCredential): boolean;
  abandonOnboardingFlow(flow: OnboardingFlow, error: Error, closeWindow: boolean): void;
}

const INACTIVE = onboardingSaveFailure("onboarding_inactive", "Pellowmarsh setup is no longer active.");
const GATE_CLOSED = onboardingSaveFailure(
  "lifecycle_deferred",
  "Pellowmarsh is finishing another profile or lifecycle operation.",
);

/** Turns the set-up form into the profile's settings, and hands their credential to the caller that waits for the flow. */
export class OnboardingSave {
  readonly #deps: OnboardingSaveDeps;
  #attempts = 0;

  constructor(deps: OnboardingSaveDeps) {
    this.#deps = deps;
  }

  /** One save at a time: the same form joins it, another one is refused. */
  async request(flow: OnboardingFlow, payload: DesktopSettingsPayload): Promise<OnboardingSaveResult> {
    const request = this.#deps.flows.requestSave(flow, payload, () =>
      this.performOnboardingSave(flow, payload),
    );
    if ("result" in request) return request.result;
    if (request.kind === "inactive") return INACTIVE;
    const error = "Pellowmarsh is already saving a different setup request.";
    return onboardingSaveFailure("save_in_progress", error);
  }

  async performOnboardingSave(
    flow: OnboardingFlow,
    payload: DesktopSettingsPayload,
  ): Promise<OnboardingSaveResult> {
    const { clock, gateway, log, packaged, profiles, writers } = this.#deps;
    const telemetry = new OnboardingSaveTelemetry({ attempt: ++this.#attempts, packaged }, log, clock);
    try {
      // While the gate is closed, the save would be refused, and a gateway that stops for it could not come back.
      if (writers.closed) return telemetry.recordReturned(this.#backToForm(flow, GATE_CLOSED));
      using pause = gateway.pause("onboarding save started");
      // The start that waits for this save takes the new key by itself. Any other start may have read the old key already.
      const ownPause = flow.isAwaitedByStart ? null : pause;
      const isOurs = gateway.hasCurrentGatewayProcess() && gateway.gatewayState.owned;
      if (ownPause && (isOurs || gateway.gatewayStartPromise)) {
        await assertRoomForChanges(profiles.configPath);
        await ownPause.stopOwnedGatewayAndWait();
      }
      const result = await this.#save(flow, payload, ownPause, telemetry);
      // The gateway may have failed because of a setting that this save has put right.
      if (result.ok && gateway.gatewayState.status === "error") pause.mustReturn();
      return telemetry.recordReturned(result);
    } catch (error) {
      this.#returnToForm(flow);
      throw error;
    } finally {
      telemetry.finish();
    }
  }

  async #save(
    flow: OnboardingFlow,
    payload: DesktopSettingsPayload,
    pause: SettingsPause | null,
    telemetry: OnboardingSaveTelemetry,
  ): Promise<OnboardingSaveResult> {
    const { accounts, flows, locale, pendingSetups, profiles, writers } = this.#deps;
    // Asked first: an account that closes for a quit can't answer any more. And one that the user chooses from now on is their
    // newer choice.
    const usesAccount = await accounts.isModelSource();
    const before = await readOptionalDesktopText(profiles.credentialPath);
    const needsRecovery = await telemetry.stage("primary_recovery_inspect", () =>
      this.#deps.refreshPrimaryRecovery(),
    );
    if (needsRecovery) {
      const error = "The primary profile requires recovery before setup can write to it.";
      return this.#backToForm(flow, onboardingSaveFailure("recovery_required", error));
    }
    // What the user has saved in Settings since they went on is newer, too.
    const isNewest = (await readOptionalDesktopText(profiles.credentialPath)) === before;
    const finishLeftSave = isNewest ? flow.finishLeftSave : null;
    if (!flows.canComplete(flow) && !finishLeftSave) return INACTIVE;
    if (writers.closed && !finishLeftSave) return this.#backToForm(flow, GATE_CLOSED);
    const finish = finishLeftSave ?? writers.begin("complete desktop onboarding");
    // From here on the slot belongs to the save: an operation that wants the profile has to wait.
    flow.finishLeftSave = null;
    telemetry.markWriterAdmitted();
    let credential: DesktopCredential;
    try {
      const pending = await telemetry.stage("pending_setup_read", () =>
        pendingSetups.readPendingMigrationProviderSetup(),
      );
      credential = await telemetry.stage("settings_persist", () => this.#persist(payload, pending, pause));
      telemetry.markSettingsPersistedConfirmed();
      await telemetry.stage("local_finalize", async () => {
        // This comes first: when it fails, the next try finds everything else as it was.
        if (usesAccount) await accounts.leaveModels();
        // The user may have signed in before. But now they have chosen this service.
        accounts.withdrawOffers();
        locale.applyChoice(payload.locale);
        await pendingSetups.clearPendingMigrationProviderSetup();
      });
      // Before the flow ends: a quit or an update could follow on it.
      this.#deps.telemetry.recordOnboardingCompleted();
    } finally {
      finish();
    }
    return telemetry.stageSync("flow_handoff", () => this.#handOver(flow, credential));
  }

  async #persist(
    payload: DesktopSettingsPayload,
    pending: PendingMigrationProviderSetup | null,
    pause: SettingsPause | null,
  ): Promise<DesktopCredential> {
    // The user may have unlocked the keychain while the window was open.
    this.#deps.secrets.invalidateSecretStorageBackendCache();
    if (pending && keepsImportedSettings(payload, pending) && (await this.#isConfigured(pending))) {
      return this.#deps.imported.saveImportedDesktopCredential(pending, pending.committedTransactionId, {
        apiKeyOverride: payload.apiKey ?? "",
        writerReserved: true,
        consentPayload: payload,
      });
    }
    return this.#deps.settings.saveDesktopCredential(payload, { completingOnboarding: true, pause });
  }

  /**
   * Whether `config.toml` still names the imported service. Other settings may have been saved since, or a repair has emptied the
   * file, and an adoption would not change that.
   */
  async #isConfigured({ provider }: PendingMigrationProviderSetup): Promise<boolean> {
    const config = await readOptionalDesktopText(this.#deps.profiles.configPath);
    const llm = config === null ? null : readTomlTable(config, "llm");
    return serviceOf(llm ?? {}).provider === provider.trim().toLowerCase();
  }

  /** Nothing may happen between these tests and the end of the flow, so there is no wait in here. */
  #handOver(flow: OnboardingFlow, credential: DesktopCredential): OnboardingSaveResult {
    const { exit, flows, writers } = this.#deps;
    if (!flows.canComplete(flow)) return INACTIVE;
    if (writers.closed || exit.isQuitting || exit.phase !== "running") {
      const reason =
        "Pellowmarsh setup completed, but startup was deferred by an active lifecycle operation.";
      this.#deps.abandonOnboardingFlow(flow, new Error(reason), true);
      return onboardingSaveFailure(
        "lifecycle_deferred",
        "Setup was saved; startup was deferred by an active lifecycle operation.",
      );
    }
    return this.#deps.completeOnboardingFlow(flow, credential) ? { ok: true } : INACTIVE;
  }

  #backToForm(flow: OnboardingFlow, result: OnboardingSaveResult): OnboardingSaveResult {
    this.#returnToForm(flow);
    return result;
  }

  /** An abandoned flow stays so. */
  #returnToForm(flow: OnboardingFlow): void {
    if (flow.state === "saving") flow.state = "editing";
  }
}

/**
 * Whether the user has only added the key to what was imported. Adoption takes nothing else of the form: another
 * provider's key would go to the imported one, and a new model or search service would be lost.
 */
function keepsImportedSettings(
  payload: DesktopSettingsPayload,
  pending: PendingMigrationProviderSetup,
): boolean {
  const [provider, chosen = ""] = [pending.provider, payload.provider].map((id) => id?.trim().toLowerCase());
  if (pending.phase !== "needs-setup" || !provider || chosen !== provider) return false;
  const entry = PROVIDER_BY_ID.get(provider);
  // Only the imported configuration knows how to reach this provider.
  if (!entry) return true;
  const isPrefilledModel = payload.model?.trim() === (pending.model.trim() || onboardingModelOf(entry));
  return isPrefilledModel && !searchProviderDefaults(payload.searchProvider ?? "").requiresApiKey;
}
