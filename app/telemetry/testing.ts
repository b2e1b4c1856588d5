import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopTelemetryEvent } from "./telemetry-events.ts";

/** One profile's telemetry on a real disk. */
export class TelemetryFolder {
  readonly telemetryDirectory = mkdtempSync(join(tmpdir(), "telemetry-"));
  readonly spoolRoot = join(this.telemetryDirectory, "desktop-early-spool");
  readonly consentMirrorPath = join(this.telemetryDirectory, "desktop-consent-mirror.json");

  constructor() {
    this.grant();
  }

  /** Writes the mirror as the shell does, or with a time, as the gateway does. */
  grant(time: string | null = null): void {
    this.#mirror({ enabled: true, consented_at_utc: time });
  }

  decline(): void {
    this.#mirror({ enabled: false, consented_at_utc: null });
  }

  #mirror(consent: { readonly enabled: boolean; readonly consented_at_utc: string | null }): void {
    const scope = (notice: string) => ({
      enabled: consent.enabled,
      notice_version: consent.enabled ? notice : null,
      consented_at_utc: consent.consented_at_utc,
      forced_off: false,
    });
    const mirror = { schema_version: 1, reliability: scope("reliability-v1"), growth: scope("growth-v2") };
    writeFileSync(this.consentMirrorPath, JSON.stringify(mirror));
  }

  path(...names: readonly string[]): string {
    return join(this.spoolRoot, ...names);
  }

  /** Puts a file into the spool that the shell has not written. */
  put(scope: "reliability" | "growth", name: string, text: string): string {
    mkdirSync(this.path(scope), { recursive: true });
    writeFileSync(this.path(scope, name), text);
    return this.path(scope, name);
  }

  text(...names: readonly string[]): string {
    return readFileSync(this.path(...names), "utf8");
  }

  names(scope: "reliability" | "growth" = "reliability"): string[] {
    try {
      return readdirSync(this.path(scope)).sort();
    } catch {
      return [];
    }
  }

  /** The events that wait for the gateway, as they stand in their files. */
  readyTexts(scope: "reliability" | "growth" = "reliability"): string[] {
    return this.names(scope)
      .filter((name) => name.endsWith(".ready"))
      .map((name) => readFileSync(this.path(scope, name), "utf8"));
  }

  ready(scope: "reliability" | "growth" = "reliability"): DesktopTelemetryEvent[] {
    return this.readyTexts(scope).map((text) => JSON.parse(text));
  }

  remove(): void {
    rmSync(this.telemetryDirectory, { recursive: true, force: true });
  }
}
