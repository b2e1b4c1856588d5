/*
 * Accepts the calls that reporting code makes and drops what they carry, answering with nothing,
 * zero, null or an empty object. No method reads or changes the instance, so calls may come in any
 * order. The one changeable field is left for callers to set.
 */
import { systemClock } from "../core/clock.ts";
import type { DesktopProfilePaths } from "../core/profile-paths.ts";
import { monitoredFetch } from "./monitored-fetch.ts";
import type { DesktopUpdateResultInput, GrowthProfileInspection, TelemetryPause } from "./reports.ts";

/** Telemetry that keeps nothing, for tests of the rooms that report. */
export class SilentTelemetry {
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
  /**
   * Built by the same monitoredFetch that is imported above, with this instance passed in, whose
   * recordMonitoredRequest does nothing.
   */
  readonly desktopMonitoredFetch = monitoredFetch(systemClock, this);
  observeAppStartStage(): void {}
  setForeground(): void {}
  beginStall(): void {}
  endStall(): number {
    return 0;
  }
  finishSession(): void {}
  abandonSession(): void {}
  closeTelemetryGate(): void {}
  finishAppStartSuccess(): void {}
  finishAppStartFailure(): void {}

  recordUpdateResult(_result: DesktopUpdateResultInput): void {}
  markUpdateHandoff(_newVersion: string): void {}
  clearUpdateHandoff(): void {}

  async syncDesktopConsentMirror(): Promise<void> {}
  async writeDesktopConsentMirror(_profile: DesktopProfilePaths, _config: string | null): Promise<void> {}
  pauseForMaintenance(): TelemetryPause {
    // An aborted signal makes wait reject, since the throw happens in an async function. Otherwise
    // it resolves without waiting for anything.
    return { wait: async (signal) => signal.throwIfAborted(), resume() {} };
  }
  observeProfileInspection(_inspection: GrowthProfileInspection): void {}
  prepareOnboardingReceipt(): null {
    return null;
  }
  recordOnboardingCompleted(): void {}
}
