/**
 * While it is closed, this process produces no telemetry. Open means that the profile's consent is mirrored, not that the user
 * has given it.
 */
export class DesktopTelemetryRuntimeGate {
  #isOpen = false;

  get isOpen(): boolean {
    return this.#isOpen;
  }

  close(): void {
    this.#isOpen = false;
  }

  openAfterConsentSync(): void {
    this.#isOpen = true;
  }
}
