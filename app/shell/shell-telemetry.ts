/** What the shell reports of itself. No caller depends on what becomes of a report. */
export interface ShellTelemetry {
  syncDesktopConsentMirror(): Promise<void>;
  /** Stops every collection in this process. */
  closeTelemetryGate(): void;

  observeAppStartStage(stage: string): void;
  finishAppStartSuccess(): void;
  finishAppStartFailure(failure: unknown, override?: AppStartFailure): void;
  finishSession(): void;

  setForeground(isForeground: boolean): void;
  beginStall(): void;
  endStall(): void;
  recordRendererCrash(reason: string): void;
  recordCrash(crash: ProcessCrash): void;
}

export interface AppStartFailure {
  readonly stage: string;
  readonly errorCode: string;
}

export interface ProcessCrash {
  readonly component: "desktop_main" | "gpu" | "utility" | "unknown";
  readonly errorCode: string;
  readonly reason: string;
  readonly signature?: string;
}
