import type {
  AppStartErrorCode,
  AppStartStage,
  CrashComponent,
  CrashErrorCode,
  GatewayFailureStage,
  GatewayStartErrorCode,
  GatewayStartupMode,
  ResultOutcome,
  UpdateErrorCode,
} from "./telemetry-words.ts";

/** What other rooms tell the telemetry. Nothing in a report names a path, a person or a text that somebody wrote. */

export type { UpdateErrorCode } from "./telemetry-words.ts";

/** How the start of this process ended. */
export interface DesktopAppStartResultInput {
  readonly outcome: ResultOutcome;
  /** Since the process started. */
  readonly durationMs: number;
  /** Null exactly on success, like the code. */
  readonly failureStage: AppStartStage | null;
  readonly errorCode: AppStartErrorCode | null;
}

/** How one start of a gateway ended, over all its tries. */
export interface DesktopGatewayStartResultInput {
  readonly outcome: ResultOutcome;
  readonly durationMs: number;
  /** Null exactly on success, like the code. */
  readonly failureStage: GatewayFailureStage | null;
  readonly errorCode: GatewayStartErrorCode | null;
  readonly startupMode: GatewayStartupMode;
}

export interface DesktopCrashInput {
  readonly component: CrashComponent;
  readonly errorCode: CrashErrorCode;
  /** One of a few words. */
  readonly reason: string;
  /** The word for the error's kind, where there was an error. */
  readonly signature?: string;
}

/** How one step of an update ended. */
export interface DesktopUpdateResultInput {
  readonly outcome: "success" | "fail" | "timeout";
  readonly durationMs: number;
  readonly updateStage: "check" | "download" | "install";
  /** Null exactly on success. */
  readonly errorCode: UpdateErrorCode | null;
  readonly oldVersion: string;
  /** Null only for a check that found nothing, or failed. */
  readonly newVersion: string | null;
  /** Only after a check that succeeded. */
  readonly result: "available" | "not_available" | null;
}

/** What the start found of the profile, before it repaired anything. */
export interface GrowthProfileInspection {
  /** The profile's home. */
  readonly profileKey: string;
  readonly stableCode: string;
  readonly importedOrMigrated: boolean;
}

/** Keeps telemetry away from the profile's folders. */
export interface TelemetryPause {
  /** Completes when nothing is being written any more; fails with the signal's reason when that comes first. */
  wait(signal: AbortSignal): Promise<void>;
  resume(): void;
}
