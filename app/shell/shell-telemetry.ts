import type { DesktopCrashInput } from "../telemetry/reports.ts";
import type { AppStartFailure } from "../telemetry/start-reports.ts";
import type { AppStartStage } from "../telemetry/telemetry-words.ts";

/** What the shell reports of itself. No caller depends on what becomes of a report. */
export interface ShellTelemetry {
  syncDesktopConsentMirror(): Promise<void>;
  /** Stops every collection in this process. */
  closeTelemetryGate(): void;

  observeAppStartStage(stage: AppStartStage): void;
  finishAppStartSuccess(): void;
  finishAppStartFailure(failure: unknown, override?: AppStartFailure): void;
  finishSession(): void;

  setForeground(isForeground: boolean): void;
  beginStall(): void;
  endStall(): void;
  recordRendererCrash(reason: string): void;
  recordCrash(crash: DesktopCrashInput): void;
}
