/** The closed words that events may use. What is not listed here cannot be told. */

export const RESULT_OUTCOMES = ["success", "fail", "timeout", "cancel"] as const;
/**
 * Taken from the list itself, so a word added there widens the type and the runtime check
 * together. The other types here are made the same way.
 */
export type ResultOutcome = (typeof RESULT_OUTCOMES)[number];

/** How far a start has come. */
export const APP_START_STAGES = [
  "profile",
  "gateway_start",
  "gateway_health",
  "control_ui",
  "ready",
] as const;
export type AppStartStage = (typeof APP_START_STAGES)[number];

/**
 * Has no word for a finished start, because a successful result carries null as its stage.
 */
export const GATEWAY_FAILURE_STAGES = ["spawn", "health", "control_ui", "ownership"] as const;
export type GatewayFailureStage = (typeof GATEWAY_FAILURE_STAGES)[number];

export const GATEWAY_STARTUP_MODES = ["spawned", "reused", "external"] as const;
export type GatewayStartupMode = (typeof GATEWAY_STARTUP_MODES)[number];

export const GATEWAY_START_ERROR_CODES = [
  "runtime_unavailable",
  "spawn_failed",
  "health_timeout",
  "control_ui_timeout",
  "ownership_unverified",
  "startup_cancelled",
  "internal_error",
] as const;
export type GatewayStartErrorCode = (typeof GATEWAY_START_ERROR_CODES)[number];

/**
 * Includes every gateway code, which lets StartReports use a gateway's code for the application
 * too when a failure has no code of its own there.
 */
export const APP_START_ERROR_CODES = [
  ...GATEWAY_START_ERROR_CODES,
  "profile_recovery_required",
  "keychain_unavailable",
  "profile_in_use",
  "renderer_load_failed",
] as const;
export type AppStartErrorCode = (typeof APP_START_ERROR_CODES)[number];

export const CRASH_COMPONENTS = [
  "desktop_main",
  "desktop_renderer",
  "gateway",
  "gpu",
  "utility",
  "unknown",
] as const;
export type CrashComponent = (typeof CRASH_COMPONENTS)[number];

/**
 * Stands alone: crash events check against this list directly, without the pairing of outcome and
 * code that start and update results have.
 */
export const CRASH_ERROR_CODES = [
  "uncaught_exception",
  "renderer_crashed",
  "renderer_killed",
  "gateway_unexpected_exit",
  "child_process_crashed",
  "stale_session_marker",
  "unknown",
] as const;
export type CrashErrorCode = (typeof CRASH_ERROR_CODES)[number];

export const UPDATE_ERROR_CODES = [
  "source_unreachable",
  "manifest_invalid",
  "checksum_unavailable",
  "integrity_failed",
  "download_failed",
  "install_failed",
  "gateway_shutdown_timeout",
  "version_unchanged",
  "restart_not_ready",
  "operation_cancelled",
  "internal_error",
] as const;
export type UpdateErrorCode = (typeof UPDATE_ERROR_CODES)[number];

export const TELEMETRY_PLATFORMS = ["macos", "windows", "linux"] as const;
export type TelemetryPlatform = (typeof TELEMETRY_PLATFORMS)[number];

export function telemetryPlatform(platform: NodeJS.Platform): TelemetryPlatform {
  if (platform === "darwin") return "macos";
  // Whatever is neither darwin nor win32 counts as linux, so freebsd is told as linux too.
  return platform === "win32" ? "windows" : "linux";
}

/**
 * Each performance summary must carry exactly this number. After a change here, a summary that
 * still holds the old one is refused.
 */
export const DESKTOP_STALL_THRESHOLD_MS = 15_000;
/**
 * Bound to its summaries by the same kind of equality rule as the stall threshold.
 */
export const DESKTOP_SLOW_REQUEST_THRESHOLD_MS = 30_000;
