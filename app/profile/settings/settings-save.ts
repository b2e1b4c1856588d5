/**
 * Turns a settings request into a new credential and commits it with its `config.toml`. Keys that the user does not type
 * again are carried over; nothing is written unless the whole pair is.
 */
import type { DesktopLog } from "../../core/desktop-log.ts";
import { desktopLocaleChoice } from "../../core/languages.ts";
import type { DesktopLocale } from "../../core/locale.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { normalizeBooleanSetting } from "../boolean-settings.ts";
import {
  parseDesktopNetworkObservabilityPrivacyConfig,
  persistedDesktopTelemetryConsent,
} from "../config-toml/privacy-toml.ts";
import {
  applyDesktopTelemetryConsentPayload,
  carriesTelemetryConsentChoice,
  type DesktopTelemetryConsent,
  emptyDesktopTelemetryConsent,
  resolveDesktopTelemetryConsent,
} from "../config-toml/telemetry-consent.ts";
import type { CredentialStore } from "../credential/credential-store.ts";
import {
  type DesktopCredential,
  parseDesktopCredential,
  serializeDesktopCredential,
} from "../credential/desktop-credential.ts";
import type { EncryptedSecret, SecretStorage } from "../credential/secret-storage.ts";
import { readOptionalDesktopText } from "../read-optional-text.ts";
import type { SettingsGateway, SettingsPause } from "./settings-gateway.ts";
import type { DesktopSettingsPayload } from "./settings-payload.ts";
import { assertDesktopSettingsComplete, planDesktopSettings, type SettingsPlan } from "./settings-plan.ts";
import { type DesktopSettingsSnapshot, settingsSnapshot } from "./settings-snapshot.ts";
import { runConsentStep, type SettingsTelemetry } from "./settings-telemetry.ts";
import type { PreparedSettings, SettingsTransaction } from "./settings-transaction.ts";

export interface SettingsSaveDeps {
  readonly log: DesktopLog;
  readonly profiles: Pick<DesktopProfiles, "active" | "configPath" | "credentialPath">;
  readonly writers: Pick<DesktopWriterAdmission, "begin">;
  readonly locale: Pick<DesktopLocale, "current">;
  readonly credentials: Pick<CredentialStore, "loadDesktopCredential">;
  readonly secrets: SecretStorage;
  readonly transaction: Pick<SettingsTransaction, "applyDesktopSettingsPair">;
  readonly gateway: SettingsGateway;
  readonly telemetry: SettingsTelemetry;
}

/** The plain keys of a save and the form in which they are stored. */
interface SettingsKeys {
  readonly apiKey: string;
  readonly searchApiKey: string;
  readonly stored: Pick<DesktopCredential, "encryptedApiKey" | "encryptedSearchApiKey" | "encryption">;
}

/** All that is known of a save before the gateway has stopped. */
interface SettingsDraft {
  readonly payload: DesktopSettingsPayload;
  readonly existing: DesktopCredential | null;
  readonly plan: SettingsPlan;
  readonly keys: SettingsKeys;
  readonly completingOnboarding: boolean;
}

export interface SettingsSaveOptions {
  /** Lets a fresh profile earn its onboarding receipt. */
  readonly completingOnboarding?: boolean;
  /** Without one, the caller has stopped the gateway or is part of its start. */
  readonly pause?: SettingsPause | null;
}

export class SettingsSave {
  readonly #deps: SettingsSaveDeps;
  #isSaving = false;

  constructor(deps: SettingsSaveDeps) {
    this.#deps = deps;
  }

  async loadDesktopSettings(): Promise<DesktopSettingsSnapshot> {
    const credential = await this.#deps.credentials.loadDesktopCredential();
    return settingsSnapshot(credential, this.#deps.gateway.gatewayState);
  }

  /** A page's save. */
  async saveDesktopSettings(payload: DesktopSettingsPayload): Promise<DesktopSettingsSnapshot> {
    const { gateway, writers } = this.#deps;
    using _ = this.#begin();
    using pause = gateway.pause("desktop settings save started");
    const finish = writers.begin("save desktop settings");
    try {
      const credential = await this.#save(payload, { pause });
      return settingsSnapshot(credential, gateway.gatewayState);
    } finally {
      finish();
    }
  }

  /** Answers the credential as it was saved. The caller holds a writer slot. */
  async saveDesktopCredential(
    payload: DesktopSettingsPayload,
    options: SettingsSaveOptions = {},
  ): Promise<DesktopCredential> {
    using _ = this.#begin();
    return await this.#save(payload, options);
  }

  /** One save at a time. A second one could only fail, and would stop the gateway for it. */
  #begin(): Disposable {
    if (this.#isSaving) throw new Error("Other settings are being saved at the moment; retry.");
    this.#isSaving = true;
    return {
      [Symbol.dispose]: () => {
        this.#isSaving = false;
      },
    };
  }

  async #save(
    request: DesktopSettingsPayload,
    { completingOnboarding = false, pause = null }: SettingsSaveOptions,
  ): Promise<DesktopCredential> {
    const { profiles, secrets, telemetry, transaction } = this.#deps;
    // The user may have unlocked the keychain because an earlier save asked for it.
    secrets.invalidateSecretStorageBackendCache();
    const profile = profiles.active;
    const expectedCredential = await readOptionalDesktopText(profiles.credentialPath);
    const config = await readOptionalDesktopText(profiles.configPath);
    const existing = expectedCredential === null ? null : parseDesktopCredential(expectedCredential);
    const payload = withoutUnchangedReporting(request, existing);
    if (existing?.configAuthority === "profile") {
      throw new Error(
        "This imported profile keeps config.toml authoritative; change settings in the Control UI.",
      );
    }
    const plan = planDesktopSettings(payload, existing, config);
    const keys = this.#keys(payload, existing, plan);
    assertDesktopSettingsComplete(plan, keys);

    if (changesTelemetryConsent(payload)) {
      // If the commit fails, nothing may be collected on a consent that the user has just changed.
      await runConsentStep(this.#deps, "pre_commit", () =>
        telemetry.writeDesktopConsentMirror(profile, config),
      );
    }
    const draft = { payload, existing, plan, keys, completingOnboarding };
    const change = { expectedCredential, prepare: (current: string | null) => this.#prepare(draft, current) };
    const credential = await transaction.applyDesktopSettingsPair(profile, change, pause);
    await runConsentStep(this.#deps, "post_commit", () => telemetry.syncDesktopConsentMirror());
    secrets.rememberDecryptedCredentialSecrets(credential, keys.apiKey, keys.searchApiKey, profile);
    return credential;
  }

  /** Typed keys, else the saved ones of the same provider. */
  #keys(
    payload: DesktopSettingsPayload,
    existing: DesktopCredential | null,
    plan: SettingsPlan,
  ): SettingsKeys {
    const { secrets } = this.#deps;
    const { provider, searchProvider, searchApiKeyEnv } = plan.fields;
    const savedKey = () => (existing?.provider === provider ? secrets.decryptApiKey(existing) : "");
    const savedSearchKey = () =>
      existing?.searchProvider === searchProvider ? secrets.decryptSearchApiKey(existing) : "";
    const apiKey = payload.apiKey?.trim() || savedKey();
    const searchApiKey = searchApiKeyEnv ? payload.searchApiKey?.trim() || savedSearchKey() : "";
    const encrypt = (key: string): EncryptedSecret | null => (key ? secrets.encryptSecret(key) : null);
    const secret = encrypt(apiKey);
    const searchSecret = encrypt(searchApiKey);
    return {
      apiKey,
      searchApiKey,
      stored: {
        encryptedApiKey: secret?.value ?? "",
        encryptedSearchApiKey: searchSecret?.value ?? "",
        encryption: (secret ?? searchSecret)?.encryption ?? "plain",
      },
    };
  }

  /** Adds what depends on `config.toml`. */
  #prepare(draft: SettingsDraft, config: string | null): PreparedSettings {
    const { payload, existing, plan, keys, completingOnboarding } = draft;
    const now = new Date().toISOString();
    const savedChoice = existing?.disableNetworkObservability ?? false;
    const disableNetworkObservability = Object.hasOwn(payload, "disableNetworkObservability")
      ? normalizeBooleanSetting(payload.disableNetworkObservability, savedChoice)
      : ((config === null ? null : parseDesktopNetworkObservabilityPrivacyConfig(config)) ?? savedChoice);
    const consentOverride = consentOf(payload, config, now);
    const consent = resolveDesktopTelemetryConsent(
      config,
      disableNetworkObservability,
      consentOverride ?? persistedDesktopTelemetryConsent(config),
    );
    const receipt =
      (completingOnboarding &&
        this.#deps.telemetry.prepareOnboardingReceipt(this.#deps.profiles.active.home, consent.growth)) ||
      existing?.growthOnboardingReceipt;
    const { fields } = plan;
    const credential: DesktopCredential = {
      provider: fields.provider,
      model: fields.model,
      baseUrl: fields.baseUrl,
      apiKeyEnv: fields.apiKeyEnv,
      encryptedApiKey: keys.stored.encryptedApiKey,
      modelRoutingMode: fields.modelRoutingMode,
      routerMode: fields.routerMode,
      routerDefaultTier: fields.routerDefaultTier,
      routerTiers: fields.routerTiers,
      ...(fields.routerPresetBinding && { routerPresetBinding: fields.routerPresetBinding }),
      searchProvider: fields.searchProvider,
      searchApiKeyEnv: fields.searchApiKeyEnv,
      encryptedSearchApiKey: keys.stored.encryptedSearchApiKey,
      encryption: keys.stored.encryption,
      disableNetworkObservability,
      configAuthority: "generated",
      importTransactionId: "",
      createdAt: existing?.createdAt ?? now,
      updatedAt: now,
      ...(receipt && { growthOnboardingReceipt: receipt }),
    };
    return {
      credential,
      credentialText: serializeDesktopCredential(credential),
      defaultLocale: desktopLocaleChoice(payload.locale) ?? this.#deps.locale.current,
      consentOverride,
      routerWriteIntent: plan.writeIntent,
      primaryChange: plan.primaryChange,
    };
  }
}

/**
 * A page sends the whole form back. "Reporting allowed" is no choice when it stands there already: it would undo what the user
 * has declined since, in the Control UI or in the file. "Off" always counts.
 */
function withoutUnchangedReporting(
  payload: DesktopSettingsPayload,
  existing: DesktopCredential | null,
): DesktopSettingsPayload {
  const isOff = normalizeBooleanSetting(payload.disableNetworkObservability, true);
  if (isOff || existing?.disableNetworkObservability) return payload;
  const { disableNetworkObservability: _, ...others } = payload;
  return others;
}

function changesTelemetryConsent(payload: DesktopSettingsPayload): boolean {
  return carriesTelemetryConsentChoice(payload) || Object.hasOwn(payload, "disableNetworkObservability");
}

/** The consent to write; null when the save does not change it. */
function consentOf(
  payload: DesktopSettingsPayload,
  config: string | null,
  now: string,
): DesktopTelemetryConsent | null {
  if (!changesTelemetryConsent(payload)) return null;
  // A change of the network switch alone resets the consent, which then follows the switch.
  if (!carriesTelemetryConsentChoice(payload)) return emptyDesktopTelemetryConsent();
  return applyDesktopTelemetryConsentPayload(persistedDesktopTelemetryConsent(config), payload, now);
}
