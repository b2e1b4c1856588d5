import type { Ground } from "../core/ground.ts";
import type { DesktopProfilePaths } from "../core/profile-paths.ts";
import { ConsentSync } from "./consent-sync.ts";
import type { TelemetryPause } from "./reports.ts";
import { DesktopTelemetryRuntimeGate } from "./runtime-gate.ts";
import { SilentTelemetry } from "./silent-telemetry.ts";

/** What the application reports of itself, as far as its user allows. Nothing that fails here reaches the caller. */
export class DesktopTelemetry extends SilentTelemetry {
  readonly #consent: ConsentSync;

  constructor(consent: ConsentSync) {
    super();
    this.#consent = consent;
  }

  override closeTelemetryGate(): void {
    this.#consent.closeTelemetryGate();
  }
  override syncDesktopConsentMirror(): Promise<void> {
    return this.#consent.syncDesktopConsentMirror();
  }
  override writeDesktopConsentMirror(profile: DesktopProfilePaths, config: string | null): Promise<void> {
    return this.#consent.writeClosedMirror(profile, config);
  }
  override pauseForMaintenance(): TelemetryPause {
    return this.#consent.pauseForMaintenance();
  }
}

/** Made before every other room, so that its session ends first. */
export function createTelemetry(ground: Ground): DesktopTelemetry {
  const gate = new DesktopTelemetryRuntimeGate();
  const telemetry = new DesktopTelemetry(new ConsentSync({ ...ground, gate, synchronized: () => {} }));
  ground.leaving.join({ id: "telemetry", leave: () => telemetry.finishSession() });
  return telemetry;
}
