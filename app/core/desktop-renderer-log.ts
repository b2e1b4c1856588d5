import type { LogDetail } from "./desktop-log-file.ts";
import { redactRendererLogText } from "./redact-log-text.ts";

/** What a page reports, made into bounded and redacted log entries. Nothing here writes them. */
export interface RendererLogEntry {
  readonly event: string;
  readonly detail: LogDetail;
}

const MAX_MESSAGE_BYTES = 2_048;
const MAX_SOURCE_BYTES = 512;
const TRUNCATED = "… [truncated]";
/** Begins the records that the Control UI writes to its console when it recovers a session. */
const RECOVERY_PREFIX = "[pellowmarsh-recovery] ";

const RECOVERY_PHASES = ["trigger", "failed", "recovered"];
const RECOVERY_REASONS = [
  "server_dirty",
  "delivery_ledger_limit",
  "invalid_lane",
  "missing_session_key",
  "retired_lane_delivery",
  "stale_lane",
  "lane_history_limit",
  "consumer_timeout",
  "consumer_dirty",
  "consumer_rejected",
  "recovery_incomplete",
  "recovery_invalidated",
  "recovery_terminal",
  "recovery_completed",
  "recovery_exception",
  "live_subscription_failed",
  "metadata_hydration_failed",
  "metadata_recovery_failed",
  "transport_sequence_gap",
];
const RECOVERY_ERROR_CODES = [
  "SNAPSHOT_STALE",
  "SNAPSHOT_BUSY",
  "SNAPSHOT_TOO_LARGE",
  "SNAPSHOT_UNAVAILABLE",
  "READ_UNAVAILABLE",
  "REBASE_REQUIRED",
  "BUSY",
  "TIMEOUT",
  "INVALID_REQUEST",
  "SESSION_NOT_FOUND",
  "NOT_FOUND",
  "METHOD_NOT_FOUND",
  "DISCONNECTED",
  "RPC_TIMEOUT",
  "RPC_ABORTED",
  "RPC_TRANSPORT_ERROR",
  "SNAPSHOT_EXPIRED",
  "READ_STALE",
  "STORAGE_BUSY",
  "HISTORY_CURSOR_INVALID",
  "HISTORY_CURSOR_INVALIDATED",
];
const RECOVERY_ERROR_KINDS = [
  "aborted",
  "timeout",
  "busy",
  "unavailable",
  "too-large",
  "budget-exhausted",
  "rebase-required",
];

type Accept = (value: unknown) => boolean;
const oneOf =
  (values: readonly string[]): Accept =>
  (value) =>
    typeof value === "string" && values.includes(value);
const matches =
  (pattern: RegExp): Accept =>
  (value) =>
    typeof value === "string" && pattern.test(value);
const isCount: Accept = (value) => Number.isSafeInteger(value) && (value as number) >= 0;
const isFlag: Accept = (value) => typeof value === "boolean";

/** The members of a session-recovery record in their order, each with what it may hold. */
const RECOVERY_FIELDS: readonly (readonly [string, Accept])[] = [
  ["phase", oneOf(RECOVERY_PHASES)],
  ["reason", oneOf(RECOVERY_REASONS)],
  ["session_key_sha256", matches(/^[0-9a-f]{16}$/)],
  ["delivery_epoch", matches(/^[A-Za-z0-9:_./-]{1,160}$/)],
  ["connection_generation", isCount],
  ["delivery_id", isCount],
  ["stream_seq", isCount],
  ["expected_seq", isCount],
  ["actual_seq", isCount],
  ["key_count", isCount],
  ["suppressed_count", isCount],
  ["global", isFlag],
  ["retryable", isFlag],
  ["error_code", oneOf(RECOVERY_ERROR_CODES)],
  ["error_kind", oneOf(RECOVERY_ERROR_KINDS)],
];

/** Cuts a text after a whole character, so that it keeps the limit together with a mark that says it was cut. */
export function truncateUtf8(text: string, maximumBytes: number): string {
  if (Buffer.byteLength(text) <= maximumBytes) return text;
  let budget = Math.max(0, maximumBytes - Buffer.byteLength(TRUNCATED));
  let head = "";
  for (const character of text) {
    budget -= Buffer.byteLength(character);
    if (budget < 0) break;
    head += character;
  }
  return head.trimEnd() + TRUNCATED;
}

/** Where a message came from, without login, query, fragment and home directory. */
export function sanitizeSource(source: string | undefined, homeDirectory: string): string {
  if (!source) return "";
  if (/^(?:data|javascript):/i.test(source)) return "[inline]";
  const redacted = redactRendererLogText(plainLocation(source), homeDirectory);
  return truncateUtf8(redacted.replace(/^\/~\//, "~/"), MAX_SOURCE_BYTES);
}

function plainLocation(source: string): string {
  try {
    const url = new URL(source);
    if (url.protocol === "file:") return decodeURIComponent(url.pathname);
    url.username = "";
    url.password = "";
    url.search = "";
    url.hash = "";
    return url.href;
  } catch {
    return source.replace(/[?#].*$/s, "");
  }
}

function buildRecoveryLogEntry(level: string, message: string): RendererLogEntry | null {
  if (level !== "warning" || !message.startsWith(RECOVERY_PREFIX) || message.length > MAX_MESSAGE_BYTES) {
    return null;
  }
  let record: unknown;
  try {
    record = JSON.parse(message.slice(RECOVERY_PREFIX.length));
  } catch {
    return null;
  }
  if (typeof record !== "object" || record === null || Array.isArray(record)) return null;
  const values = record as Readonly<Record<string, unknown>>;
  const detail = Object.fromEntries(
    RECOVERY_FIELDS.filter(([name, accepts]) => accepts(values[name])).map(([name]) => [name, values[name]]),
  );
  if (detail.phase === undefined || detail.reason === undefined) return null;
  if (typeof detail.delivery_epoch === "string") {
    detail.delivery_epoch = redactRendererLogText(detail.delivery_epoch);
  }
  return { event: "session_recovery", detail };
}

/** The entry of one console message, or nothing when it is not worth a line. */
export function buildRendererConsoleLogEntry(
  message: {
    readonly level: string;
    readonly text: string;
    readonly source?: string;
    readonly line?: number;
  },
  homeDirectory: string,
): RendererLogEntry | null {
  const recovery = buildRecoveryLogEntry(message.level, message.text);
  if (recovery) return recovery;
  if (message.level !== "error") return null;
  const line = message.line ?? 0;
  return {
    event: "renderer_console",
    detail: {
      level: "error",
      message: truncateUtf8(redactRendererLogText(message.text, homeDirectory), MAX_MESSAGE_BYTES),
      source: sanitizeSource(message.source, homeDirectory),
      line: Number.isFinite(line) && line >= 0 ? Math.floor(line) : 0,
    },
  };
}

export function buildRendererStateLogEntry(
  state: "unresponsive" | "responsive",
  durationMs?: number,
): RendererLogEntry {
  const detail = durationMs === undefined ? {} : { duration_ms: Math.max(0, Math.floor(durationMs)) };
  return { event: `renderer_${state}`, detail };
}

export function buildRendererGoneLogEntry(reason: string, exitCode: number): RendererLogEntry {
  return { event: "renderer_process_gone", detail: { reason, exitCode } };
}
