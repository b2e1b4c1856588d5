/** Whether telemetry may write at all in this process. Closed until the user's consent has been read. */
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
