/** What other rooms tell the telemetry. Nothing in a report names a path, a person or a text that somebody wrote. */

export type UpdateErrorCode =
  | "source_unreachable"
  | "manifest_invalid"
  | "checksum_unavailable"
  | "integrity_failed"
  | "download_failed"
  | "install_failed"
  | "gateway_shutdown_timeout"
  | "version_unchanged"
  | "restart_not_ready"
  | "operation_cancelled"
  | "internal_error";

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
  /** Only of a check that succeeded. */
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
