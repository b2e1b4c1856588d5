import { systemClock } from "../core/clock.ts";
import type { DesktopProfilePaths } from "../core/profile-paths.ts";
import { monitoredFetch } from "./monitored-fetch.ts";
import type { DesktopUpdateResultInput, GrowthProfileInspection, TelemetryPause } from "./reports.ts";

/**
 * Telemetry that keeps nothing: it hears what the application reports and writes no file. The recorders take its place
 * with the same members. Nobody depends on what a report does.
 */
export class SilentTelemetry {
  /** The attempt of the running gateway start. */
  gatewayStartTelemetryAttempt: object | null = null;

  createGatewayStartTelemetryAttempt(): object {
    return {};
  }
  beginGatewayStartTelemetry(): void {}
  advanceGatewayStartTelemetry(): void {}
  finishGatewayStartTelemetry(): void {}

  recordCrash(): void {}
  recordRendererCrash(): void {}
  recordMonitoredRequest(): void {}
  readonly desktopMonitoredFetch = monitoredFetch(systemClock, this);
  observeAppStartStage(): void {}
  setForeground(): void {}
  beginStall(): void {}
  endStall(): number {
    return 0;
  }
  finishSession(): void {}
  /** For an exit after which nothing may be written: the profile has just been deleted. */
  abandonSession(): void {}
  closeTelemetryGate(): void {}
  finishAppStartSuccess(): void {}
  finishAppStartFailure(): void {}

  recordUpdateResult(_result: DesktopUpdateResultInput): void {}
  /** Comes right before an installer or the updater takes over, so that the next start can tell how that went. */
  markUpdateHandoff(_newVersion: string): void {}
  /** Takes that back: nobody has taken over. */
  clearUpdateHandoff(): void {}

  /** Nothing is mirrored for the gateway while there is no telemetry to forward. */
  async syncDesktopConsentMirror(): Promise<void> {}
  async writeDesktopConsentMirror(_profile: DesktopProfilePaths, _config: string | null): Promise<void> {}
  /** For whoever replaces or deletes the profile. The next synchronisation after the pause goes on. */
  pauseForMaintenance(): TelemetryPause {
    return { wait: async (signal) => signal.throwIfAborted(), resume() {} };
  }
  observeProfileInspection(_inspection: GrowthProfileInspection): void {}
  /** Only a recorder that inspected the fresh profile can vouch for its onboarding. */
  prepareOnboardingReceipt(): null {
    return null;
  }
  recordOnboardingCompleted(): void {}
}
