/** What the user has refused to share. It outlives a reset of the settings; consent does not. */
import {
  parseDesktopNetworkObservabilityPrivacyConfig,
  persistedDesktopTelemetryConsent,
} from "./privacy-toml.ts";
import {
  desktopPrivacyTomlLines,
  emptyDesktopTelemetryConsent,
  type TelemetryScopeConsent,
} from "./telemetry-consent.ts";

export const PRIVACY_REFUSALS = ["network_reporting", "reliability", "growth"] as const;
export type PrivacyRefusal = (typeof PRIVACY_REFUSALS)[number];

/** `isDisabled` is what the credential says of network reporting. */
export function recordedRefusals(config: string | null, isDisabled: boolean): PrivacyRefusal[] {
  const consent = persistedDesktopTelemetryConsent(config);
  const isRefused = {
    network_reporting:
      isDisabled || (config !== null && parseDesktopNetworkObservabilityPrivacyConfig(config) === true),
    reliability: consent.reliability.enabled === false,
    growth: consent.growth.enabled === false,
  };
  return PRIVACY_REFUSALS.filter((refusal) => isRefused[refusal]);
}

/** The `[privacy]` table of a new `config.toml`; no lines when nothing was refused. */
export function refusalTomlLines(refusals: readonly PrivacyRefusal[]): string[] {
  const unset = emptyDesktopTelemetryConsent();
  const scope = (name: "reliability" | "growth"): TelemetryScopeConsent =>
    refusals.includes(name) ? { ...unset[name], enabled: false } : unset[name];
  const isDisabled = refusals.includes("network_reporting");
  return desktopPrivacyTomlLines(
    isDisabled,
    { reliability: scope("reliability"), growth: scope("growth") },
    isDisabled,
  );
}
