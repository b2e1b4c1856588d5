import type { Leaving } from "../core/leaving.ts";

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
  observeAppStartStage(): void {}
  setForeground(): void {}
  beginStall(): void {}
  endStall(): number {
    return 0;
  }
  finishSession(): void {}
  closeTelemetryGate(): void {}
  finishAppStartSuccess(): void {}
  finishAppStartFailure(): void {}

  /** Nothing is mirrored for the gateway while there is no telemetry to forward. */
  async syncDesktopConsentMirror(): Promise<void> {}
  async writeDesktopConsentMirror(): Promise<void> {}
  /** Only a recorder that inspected the fresh profile can vouch for its onboarding. */
  prepareOnboardingReceipt(): null {
    return null;
  }
  recordOnboardingCompleted(): void {}
}

/** Made before every other room, so that its session ends first. */
export function createTelemetry({ leaving }: { readonly leaving: Leaving }): SilentTelemetry {
  const telemetry = new SilentTelemetry();
  leaving.join({ id: "telemetry", leave: () => telemetry.finishSession() });
  return telemetry;
}
