/** What a settings request decides about reporting: the switch for all of it, and the consent to each kind. */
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
} from "../config-toml/telemetry-consent.ts";
import type { DesktopCredential } from "../credential/desktop-credential.ts";
import { type DesktopSettingsPayload, settingsNamedIn } from "./settings-payload.ts";

type SavedSwitch = Pick<DesktopCredential, "disableNetworkObservability">;

export interface ReportingChoice {
  readonly disableNetworkObservability: boolean;
  /** The consent to write; null when the request does not change it. */
  readonly consentOverride: DesktopTelemetryConsent | null;
}

/** Whether the request changes reporting. */
export function changesReporting(payload: DesktopSettingsPayload): boolean {
  return carriesTelemetryConsentChoice(payload) || Object.hasOwn(payload, "disableNetworkObservability");
}

/** Whether the request changes reporting, and nothing else. */
export function namesOnlyReporting(payload: DesktopSettingsPayload): boolean {
  const names = settingsNamedIn(payload);
  return names.length > 0 && names.every((name) => changesReporting({ [name]: true }));
}

/**
 * Whether reporting is switched off, as the settings show it. Without a credential, and in an imported profile, `config.toml`
 * holds the choice.
 */
export function isReportingShownOff(existing: DesktopCredential | null, config: string | null): boolean {
  const isOff = existing?.disableNetworkObservability ?? false;
  if (isOff || existing?.configAuthority === "generated") return isOff;
  return config !== null && parseDesktopNetworkObservabilityPrivacyConfig(config) === true;
}

/**
 * A page sends the whole form back. "Reporting allowed" is no choice when it stands there already: it would undo what the user
 * has declined since, in the Control UI or in the file. "Off" always counts.
 */
export function withoutUnchangedReporting(
  payload: DesktopSettingsPayload,
  isShownOff: boolean,
): DesktopSettingsPayload {
  const isOff = normalizeBooleanSetting(payload.disableNetworkObservability, true);
  if (isOff || isShownOff) return payload;
  const { disableNetworkObservability: _, ...others } = payload;
  return others;
}

/** What the request means beside the given text of `config.toml`. */
export function reportingChoice(
  payload: DesktopSettingsPayload,
  existing: SavedSwitch | null,
  config: string | null,
  now: string,
): ReportingChoice {
  const savedChoice = existing?.disableNetworkObservability ?? false;
  return {
    disableNetworkObservability: Object.hasOwn(payload, "disableNetworkObservability")
      ? normalizeBooleanSetting(payload.disableNetworkObservability, savedChoice)
      : ((config === null ? null : parseDesktopNetworkObservabilityPrivacyConfig(config)) ?? savedChoice),
    consentOverride: consentOf(payload, config, now),
  };
}

function consentOf(
  payload: DesktopSettingsPayload,
  config: string | null,
  now: string,
): DesktopTelemetryConsent | null {
  if (!changesReporting(payload)) return null;
  // A change of the network switch alone resets the consent, which then follows the switch.
  if (!carriesTelemetryConsentChoice(payload)) return emptyDesktopTelemetryConsent();
  return applyDesktopTelemetryConsentPayload(persistedDesktopTelemetryConsent(config), payload, now);
}
