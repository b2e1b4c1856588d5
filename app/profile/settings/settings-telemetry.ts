import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopProfilePaths } from "../../core/profile-paths.ts";
import type { TelemetryScopeConsent } from "../config-toml/telemetry-consent.ts";
import type { DesktopOnboardingReceipt } from "../credential/onboarding-receipt.ts";

/** What the settings need of telemetry. No save depends on it. */
export interface SettingsTelemetry {
  /** Mirrors that nothing may be collected or forwarded until the next synchronisation. */
  writeDesktopConsentMirror(profile: DesktopProfilePaths, config: string | null): Promise<void>;
  syncDesktopConsentMirror(): Promise<void>;
  prepareOnboardingReceipt(home: string, growth: TelemetryScopeConsent): DesktopOnboardingReceipt | null;
  /** Stops every collection in this process. */
  closeTelemetryGate(): void;
}

/** Runs a step beside a commit. When it fails, collection stops and the commit goes on. */
export async function runConsentStep(
  { telemetry, log }: { readonly telemetry: SettingsTelemetry; readonly log: DesktopLog },
  phase: "pre_commit" | "post_commit",
  step: () => Promise<void>,
): Promise<void> {
  try {
    await step();
  } catch {
    telemetry.closeTelemetryGate();
    log("desktop_telemetry_consent_side_effect_failed", { phase });
  }
}
