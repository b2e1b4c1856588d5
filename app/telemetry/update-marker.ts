/** The record of an update that was handed over to an installer: the next process tells how it went. */
import { recordOf } from "../core/record.ts";
import type { UpdateErrorCode } from "./reports.ts";
import { isDate, isTimestamp } from "./session-marker.ts";
import { UPDATE_ERROR_CODES } from "./telemetry-words.ts";
import { hasExactKeys, isDigest, isOneOf, isSafeTelemetryVersion, isUuidV4 } from "./value-forms.ts";

export interface PersistedUpdateResult {
  readonly outcome: "success" | "fail";
  /** Null exactly on success. */
  readonly error_code: UpdateErrorCode | null;
  readonly completed_at_ms: number;
  readonly app_session_id: string;
}

export interface DesktopUpdateTransitionMarker {
  readonly schema_version: 2;
  readonly device_id: string | null;
  readonly marker_kind: "desktop_update_transition";
  readonly status: "handoff" | "installed";
  readonly source_app_session_id: string;
  /** The first session after the hand-off. */
  readonly restart_app_session_id: string | null;
  readonly install_event_id: string;
  readonly restart_event_id: string;
  readonly old_version: string;
  readonly new_version: string;
  readonly handoff_at_ms: number;
  readonly restart_started_at_ms: number | null;
  readonly install_result: PersistedUpdateResult | null;
  readonly install_result_emitted: boolean;
  readonly restart_result: PersistedUpdateResult | null;
  readonly restart_result_emitted: boolean;
}

const FIRST_KEYS = [
  "schema_version",
  "marker_kind",
  "status",
  "source_app_session_id",
  "restart_app_session_id",
  "install_event_id",
  "restart_event_id",
  "old_version",
  "new_version",
  "handoff_at_ms",
  "restart_started_at_ms",
  "install_result",
  "install_result_emitted",
  "restart_result",
  "restart_result_emitted",
];
const KEYS = [FIRST_KEYS, [...FIRST_KEYS, "device_id"]];

function isUpdateResult(value: unknown): value is PersistedUpdateResult {
  const result = recordOf(value);
  if (!result || !hasExactKeys(result, ["outcome", "error_code", "completed_at_ms", "app_session_id"])) {
    return false;
  }
  const { outcome, error_code } = result;
  return (
    (outcome === "success"
      ? error_code === null
      : outcome === "fail" && isOneOf(error_code, UPDATE_ERROR_CODES)) &&
    isDate(result.completed_at_ms) &&
    isUuidV4(result.app_session_id)
  );
}

/** Nothing can have been reported before it was known. */
function isReport(result: unknown, isEmitted: unknown): boolean {
  return result === null ? isEmitted === false : isUpdateResult(result) && typeof isEmitted === "boolean";
}

/** Also reads the older schema. Null for anything else. */
export function parseUpdateMarker(value: unknown): DesktopUpdateTransitionMarker | null {
  const stored = recordOf(value);
  const keys = KEYS[Number(stored?.schema_version) - 1];
  if (!stored || !keys || !hasExactKeys(stored, keys)) return null;
  const marker: Readonly<Record<string, unknown>> = { device_id: null, ...stored, schema_version: 2 };
  const isValid =
    marker.marker_kind === "desktop_update_transition" &&
    (marker.device_id === null || isDigest(marker.device_id)) &&
    isOneOf(marker.status, ["handoff", "installed"]) &&
    [marker.source_app_session_id, marker.install_event_id, marker.restart_event_id].every(isUuidV4) &&
    (marker.restart_app_session_id === null || isUuidV4(marker.restart_app_session_id)) &&
    isSafeTelemetryVersion(marker.old_version) &&
    isSafeTelemetryVersion(marker.new_version) &&
    isTimestamp(marker.handoff_at_ms) &&
    (marker.restart_started_at_ms === null || isTimestamp(marker.restart_started_at_ms)) &&
    isReport(marker.install_result, marker.install_result_emitted) &&
    isReport(marker.restart_result, marker.restart_result_emitted);
  return isValid ? (marker as unknown as DesktopUpdateTransitionMarker) : null;
}
