import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopLocale } from "../../core/locale.ts";
import { persistedDesktopTelemetryConsent, withPrivacyChoice } from "../config-toml/privacy-toml.ts";
import { parseSavedConfig } from "../config-toml/toml-text.ts";
import { type DesktopCredential, serializeDesktopCredential } from "../credential/desktop-credential.ts";
import {
  changesReporting,
  isReportingShownOff,
  reportingChoice,
  withoutUnchangedReporting,
} from "./reporting-choice.ts";
import { importedConfigMissingError, type SavedSettings } from "./saved-settings.ts";
import type { SettingsPause } from "./settings-gateway.ts";
import type { DesktopSettingsPayload } from "./settings-payload.ts";
import { runConsentStep, type SettingsTelemetry } from "./settings-telemetry.ts";
import type { PreparedSettings, SettingsTransaction } from "./settings-transaction.ts";

export interface ReportingSaveDeps {
  readonly log: DesktopLog;
  readonly locale: Pick<DesktopLocale, "current">;
  readonly telemetry: SettingsTelemetry;
  readonly transaction: Pick<SettingsTransaction, "applyDesktopConfig" | "applyDesktopSettingsPair">;
}

/**
 * Saves a request about nothing but reporting. It needs no model service and no key, so that all users can refuse: also those who
 * use the maker's account, have set nothing up yet, or can't open their keychain. Answers the credential, if there is one.
 */
export async function saveReporting(
  deps: ReportingSaveDeps,
  request: DesktopSettingsPayload,
  saved: SavedSettings,
  pause: SettingsPause,
): Promise<DesktopCredential | null> {
  const { locale, telemetry, transaction } = deps;
  const { config, credential: existing, credentialText: expectedCredential, profile } = saved;
  const payload = withoutUnchangedReporting(request, isReportingShownOff(existing, config));
  const isChanged = changesReporting(payload);
  const now = new Date().toISOString();
  const changed = (text: string): string => {
    parseSavedConfig(text, "saving settings");
    if (!isChanged) return text;
    const choice = reportingChoice(payload, existing, text, now);
    const consent = choice.consentOverride ?? persistedDesktopTelemetryConsent(text);
    return withPrivacyChoice(text, choice.disableNetworkObservability, consent);
  };
  const prepare = (credential: DesktopCredential, text: string | null): PreparedSettings => {
    const isImported = credential.configAuthority === "profile";
    if (isImported && text === null) throw importedConfigMissingError();
    const choice = reportingChoice(payload, existing, text, now);
    const { consentOverride } = choice;
    // An imported profile's own file holds the choice alone: a copy would outlive the user's change of mind.
    const disableNetworkObservability = !isImported && choice.disableNetworkObservability;
    const next = { ...credential, disableNetworkObservability, updatedAt: now };
    const own = { credential: next, credentialText: serializeDesktopCredential(next) };
    // A missing file is made from the credential, as at a start.
    if (text === null) return { ...own, consentOverride, defaultLocale: locale.current };
    return { ...own, config: changed(text) };
  };
  // What can't be done is refused before the gateway stops for it.
  if (existing) prepare(existing, config);
  else if (config !== null) changed(config);

  if (isChanged) {
    // If the commit fails, nothing may be collected on a consent that the user has just changed.
    await runConsentStep(deps, "pre_commit", () => telemetry.writeDesktopConsentMirror(profile, config));
  }
  let credential: DesktopCredential | null = null;
  if (existing) {
    const change = { expectedCredential, prepare: (text: string | null) => prepare(existing, text) };
    credential = await transaction.applyDesktopSettingsPair(profile, change, pause);
  } else {
    await transaction.applyDesktopConfig(profile, changed, pause);
  }
  await runConsentStep(deps, "post_commit", () => telemetry.syncDesktopConsentMirror());
  return credential;
}
