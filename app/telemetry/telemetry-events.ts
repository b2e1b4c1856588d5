/**
 * The seven events that the shell may write, as closed contracts: exact keys, bounded values, no free text. Every event
 * passes here before it reaches the disk.
 */
import { recordOf } from "../core/record.ts";
import type { TelemetryScope } from "../profile/config-toml/telemetry-consent.ts";
import { isUtcTimestamp } from "../profile/credential/onboarding-receipt.ts";
import {
  APP_START_ERROR_CODES,
  APP_START_STAGES,
  CRASH_COMPONENTS,
  CRASH_ERROR_CODES,
  DESKTOP_SLOW_REQUEST_THRESHOLD_MS,
  DESKTOP_STALL_THRESHOLD_MS,
  GATEWAY_FAILURE_STAGES,
  GATEWAY_START_ERROR_CODES,
  GATEWAY_STARTUP_MODES,
  RESULT_OUTCOMES,
  TELEMETRY_PLATFORMS,
  UPDATE_ERROR_CODES,
} from "./telemetry-words.ts";
import {
  hasExactKeys,
  isBoundedInteger,
  isDigest,
  isOneOf,
  isSafeTelemetryVersion,
  isUuidV4,
  MAX_COUNTER,
  MAX_DURATION_MS,
} from "./value-forms.ts";

/** The fields that every reader needs. The others depend on the event. */
export interface DesktopTelemetryEvent {
  /**
   * Chooses the contract, and with it the other keys that the event must have.
   */
  readonly event_name: string;
  readonly event_id: string;
  readonly consent_scope: TelemetryScope;
  readonly notice_version: string;
  /**
   * Fields outside the four above come out as unknown, so a reader has to narrow them before use.
   */
  readonly [field: string]: unknown;
}

type Fields = Readonly<Record<string, unknown>>;
/**
 * The predicate answers true when the event is in order. The message becomes the text of the
 * thrown error as it stands, so it must stay a fixed text and never be built from a value of the
 * event.
 */
type Rule = readonly [message: string, holds: (event: Fields) => boolean];

/**
 * Shared by the total, foreground, background and crash runtime durations, so that one upper bound
 * holds for them all. Where an event has no duration, its contract asks for null instead of
 * calling this.
 */
const duration = (value: unknown) => isBoundedInteger(value, MAX_DURATION_MS);
const counter = (value: unknown) => isBoundedInteger(value, MAX_COUNTER);

/**
 * Each event carries all of these keys, with null where a value does not apply, as with
 * duration_ms of a crash. The optional device_id is absent here because the validator adds it only
 * when it is present. The session and analytics ids belong to the contracts, since no event has
 * both.
 */
const COMMON_KEYS = [
  "event_name",
  "event_version",
  "event_id",
  "occurred_at_utc",
  "source",
  "app_version",
  "platform",
  "outcome",
  "error_code",
  "duration_ms",
  "consent_scope",
  "notice_version",
  "sample_rate",
];

/**
 * These run before the rules of the contract, so an event that breaks both kinds is refused with a
 * message from here. Source, outcome, error code, duration and scope are left to the contracts,
 * because their allowed values differ by event. The sample rate must be above 0 and may reach 1;
 * NaN fails because both comparisons are false for it.
 */
const COMMON_RULES: readonly Rule[] = [
  [
    "device id must be a lowercase SHA256 digest",
    (event) => !Object.hasOwn(event, "device_id") || isDigest(event.device_id),
  ],
  ["event version is unsupported", ({ event_version }) => event_version === 1],
  ["event id must be UUIDv4", ({ event_id }) => isUuidV4(event_id)],
  ["event timestamp must be UTC", ({ occurred_at_utc }) => isUtcTimestamp(occurred_at_utc)],
  ["reported app version is invalid", ({ app_version }) => isSafeTelemetryVersion(app_version)],
  ["reported platform is invalid", ({ platform }) => isOneOf(platform, TELEMETRY_PLATFORMS)],
  ["notice version is invalid", ({ notice_version }) => isSafeTelemetryVersion(notice_version)],
  [
    "event sample rate is invalid",
    ({ sample_rate }) => typeof sample_rate === "number" && sample_rate > 0 && sample_rate <= 1,
  ],
];

/**
 * Ties the scope to the session id for the five contracts that spread these rules. The source is
 * not fixed here, since update results come from "updater" and the others from "desktop".
 */
const RELIABILITY_RULES: readonly Rule[] = [
  ["event scope is invalid", ({ consent_scope }) => consent_scope === "reliability"],
  ["app session id must be UUIDv4", ({ app_session_id }) => isUuidV4(app_session_id)],
];

/**
 * Growth contracts list analytics_user_id and no app_session_id, so the exact key check keeps the
 * two ids out of one event. The error code and duration must be null but their keys must still be
 * there. A sample rate of 0.5, which a start result may have, is refused here.
 */
const GROWTH_RULES: readonly Rule[] = [
  ["growth event source is invalid", ({ source }) => source === "desktop"],
  ["event scope is invalid", ({ consent_scope }) => consent_scope === "growth"],
  ["analytics id must be UUIDv4", ({ analytics_user_id }) => isUuidV4(analytics_user_id)],
  ["growth events cannot include an error code", ({ error_code }) => error_code === null],
  ["growth events cannot include a duration", ({ duration_ms }) => duration_ms === null],
  ["growth events cannot be sampled", ({ sample_rate }) => sample_rate === 1],
];

/** Outcome and error code belong together. */
const terminalPair = (codes: readonly string[]): readonly Rule[] => [
  ["event outcome is invalid", ({ outcome }) => isOneOf(outcome, RESULT_OUTCOMES)],
  [
    "successful results cannot include an error code",
    ({ outcome, error_code }) => outcome !== "success" || error_code === null,
  ],
  [
    "failed results require a closed error code",
    ({ outcome, error_code }) => outcome === "success" || isOneOf(error_code, codes),
  ],
];

/** Only a failure has a stage, and always one of these. */
const failureStage = (what: string, stages: readonly string[]): readonly Rule[] => [
  [
    `successful ${what} cannot have a failure stage`,
    ({ outcome, failure_stage }) => outcome !== "success" || failure_stage === null,
  ],
  [
    `failed ${what} requires a closed failure stage`,
    ({ outcome, failure_stage }) => outcome === "success" || isOneOf(failure_stage, stages),
  ],
];

/**
 * Ties stage, outcome, result and new version together. A successful check needs a result:
 * "available" goes with a version such as 1.1.0, "not_available" with null. A check that failed,
 * timed out or was cancelled has a null result, and may name a new version or not. For download,
 * install and restart the result is null whatever the outcome, and the new version is required
 * even when the step failed.
 */
const UPDATE_RULES: readonly Rule[] = [
  ["update source is invalid", ({ source }) => source === "updater"],
  ...terminalPair(UPDATE_ERROR_CODES),
  ["update duration is invalid", ({ duration_ms }) => duration(duration_ms)],
  [
    "update stage is invalid",
    ({ update_stage }) => isOneOf(update_stage, ["check", "download", "install", "restart"]),
  ],
  ["old app version is invalid", ({ old_version }) => isSafeTelemetryVersion(old_version)],
  [
    "new app version is invalid",
    ({ new_version }) => new_version === null || isSafeTelemetryVersion(new_version),
  ],
  ["update result is invalid", ({ result }) => isOneOf(result, [null, "available", "not_available"])],
  [
    "successful update check requires a result",
    ({ update_stage, outcome, result }) =>
      update_stage !== "check" || outcome !== "success" || result !== null,
  ],
  [
    "available update requires a new version",
    ({ result, new_version }) => result !== "available" || new_version !== null,
  ],
  [
    "not-available update cannot have a new version",
    ({ result, new_version }) => result !== "not_available" || new_version === null,
  ],
  [
    "failed update check cannot have a result",
    ({ update_stage, outcome, result }) =>
      update_stage !== "check" || outcome === "success" || result === null,
  ],
  [
    "only update checks can include a result",
    ({ update_stage, result }) => update_stage === "check" || result === null,
  ],
  [
    "update operation requires a new version",
    ({ update_stage, new_version }) => update_stage === "check" || new_version !== null,
  ],
];

/**
 * Used twice: as keys of the performance_summary contract and as the list that the counter rule
 * walks. A name added here therefore becomes both required and bounded in every summary.
 */
const COUNTERS = [
  "turn_count",
  "stalled_turn_count",
  "stall_count",
  "monitored_request_count",
  "slow_request_count",
] as const;
/**
 * Number would turn null into 0 and the text "5" into 5, so this proves nothing about a field's
 * type. The rules that use it must stay behind the duration and counter checks, which have by then
 * refused such values.
 */
const numberOf = (event: Fields, name: string) => Number(event[name]);

/**
 * The order matters: types and bounds come first, comparisons between fields after them. Each
 * stalled turn needs at least one stall, so two stalled turns with one stall are refused, while
 * one stalled turn with three stalls passes. Foreground and background may add up to less than the
 * total, but not to more. Of the four pairs of kind and coverage, the last two rules leave
 * session_end with complete and recovered_abnormal with partial.
 */
const PERFORMANCE_RULES: readonly Rule[] = [
  ["performance summary source is invalid", ({ source }) => source === "desktop"],
  ["performance summary outcome is invalid", ({ outcome }) => outcome === "success"],
  ["performance summary error code must be null", ({ error_code }) => error_code === null],
  ["performance summary duration is invalid", ({ duration_ms }) => duration(duration_ms)],
  ["performance summaries cannot be sampled", ({ sample_rate }) => sample_rate === 1],
  [
    "performance summary kind is invalid",
    ({ summary_kind }) => isOneOf(summary_kind, ["session_end", "recovered_abnormal"]),
  ],
  ["performance coverage is invalid", ({ coverage }) => isOneOf(coverage, ["complete", "partial"])],
  ["performance counter is invalid", (event) => COUNTERS.every((name) => counter(event[name]))],
  [
    "performance duration is invalid",
    ({ foreground_duration_ms, background_duration_ms }) =>
      duration(foreground_duration_ms) && duration(background_duration_ms),
  ],
  [
    "stall threshold is invalid",
    ({ stall_threshold_ms }) => stall_threshold_ms === DESKTOP_STALL_THRESHOLD_MS,
  ],
  [
    "slow threshold is invalid",
    ({ slow_request_threshold_ms }) => slow_request_threshold_ms === DESKTOP_SLOW_REQUEST_THRESHOLD_MS,
  ],
  [
    "stalled turn count exceeds turn count",
    (event) => numberOf(event, "stalled_turn_count") <= numberOf(event, "turn_count"),
  ],
  [
    "stall count is lower than stalled turn count",
    (event) => numberOf(event, "stall_count") >= numberOf(event, "stalled_turn_count"),
  ],
  [
    "slow request count exceeds monitored request count",
    (event) => numberOf(event, "slow_request_count") <= numberOf(event, "monitored_request_count"),
  ],
  [
    "foreground and background durations exceed total duration",
    (event) =>
      numberOf(event, "foreground_duration_ms") + numberOf(event, "background_duration_ms") <=
      numberOf(event, "duration_ms"),
  ],
  [
    "session summary coverage is invalid",
    ({ summary_kind, coverage }) => summary_kind !== "session_end" || coverage === "complete",
  ],
  [
    "recovered summary coverage is invalid",
    ({ summary_kind, coverage }) => summary_kind !== "recovered_abnormal" || coverage === "partial",
  ],
];

/**
 * Keys and rules are checked apart. A key without a rule would let any value through, and a rule
 * on an unlisted field would only ever see undefined, so a new field needs both.
 */
interface Contract {
  /** Beside the common ones. */
  readonly keys: readonly string[];
  /**
   * Run in this order after the common rules; the first that fails supplies the message.
   */
  readonly rules: readonly Rule[];
}

/**
 * Looked up by event_name, so an event without an entry here cannot be written. Events that end in
 * success or failure use terminalPair with their own list of codes. A crash does not: its outcome
 * is "detected", its duration is null, and the time that the application ran goes into runtime_ms.
 * The two growth events fix their outcome to a single value, "completed" or null.
 */
const CONTRACTS: Readonly<Record<string, Contract>> = {
  app_start_result: {
    keys: ["app_session_id", "failure_stage"],
    rules: [
      ...RELIABILITY_RULES,
      ["app start source is invalid", ({ source }) => source === "desktop"],
      ...terminalPair(APP_START_ERROR_CODES),
      ["app start duration is invalid", ({ duration_ms }) => duration(duration_ms)],
      ...failureStage("app start", APP_START_STAGES),
    ],
  },
  gateway_start_result: {
    keys: ["app_session_id", "failure_stage", "startup_mode"],
    rules: [
      ...RELIABILITY_RULES,
      ["gateway start source is invalid", ({ source }) => source === "desktop"],
      ...terminalPair(GATEWAY_START_ERROR_CODES),
      ["gateway start duration is invalid", ({ duration_ms }) => duration(duration_ms)],
      ["gateway startup mode is invalid", ({ startup_mode }) => isOneOf(startup_mode, GATEWAY_STARTUP_MODES)],
      ...failureStage("gateway start", GATEWAY_FAILURE_STAGES),
    ],
  },
  app_crash_detected: {
    keys: ["app_session_id", "component", "error_fingerprint", "runtime_ms"],
    rules: [
      ...RELIABILITY_RULES,
      ["crash source is invalid", ({ source }) => source === "desktop"],
      ["crash outcome is invalid", ({ outcome }) => outcome === "detected"],
      ["crash error code is invalid", ({ error_code }) => isOneOf(error_code, CRASH_ERROR_CODES)],
      ["crash duration must be null", ({ duration_ms }) => duration_ms === null],
      ["crash component is invalid", ({ component }) => isOneOf(component, CRASH_COMPONENTS)],
      ["crash fingerprint is invalid", ({ error_fingerprint }) => isDigest(error_fingerprint)],
      ["crash runtime is invalid", ({ runtime_ms }) => duration(runtime_ms)],
    ],
  },
  update_result: {
    keys: ["app_session_id", "update_stage", "old_version", "new_version", "result"],
    rules: [...RELIABILITY_RULES, ...UPDATE_RULES],
  },
  performance_summary: {
    keys: [
      "app_session_id",
      "summary_kind",
      "coverage",
      ...COUNTERS,
      "stall_threshold_ms",
      "slow_request_threshold_ms",
      "foreground_duration_ms",
      "background_duration_ms",
    ],
    rules: [...RELIABILITY_RULES, ...PERFORMANCE_RULES],
  },
  onboarding_result: {
    keys: ["analytics_user_id", "flow_version"],
    rules: [
      ...GROWTH_RULES,
      ["onboarding outcome is invalid", ({ outcome }) => outcome === "completed"],
      ["onboarding flow version is invalid", ({ flow_version }) => flow_version === 1],
    ],
  },
  first_app_ready: {
    keys: ["analytics_user_id"],
    rules: [...GROWTH_RULES, ["first app ready outcome must be null", ({ outcome }) => outcome === null]],
  },
};

/** Answers the same object. Fails with a fixed text, which repeats nothing of it. */
export function validateDesktopEarlyTelemetryEvent(value: unknown): DesktopTelemetryEvent {
  const event = recordOf(value);
  if (!event) throw new Error("event is not an object");
  const name = typeof event.event_name === "string" ? event.event_name : "";
  // A plain index would also find inherited members: "toString" would yield a function instead of
  // undefined, and pass the check that follows.
  const contract = Object.hasOwn(CONTRACTS, name) ? CONTRACTS[name] : undefined;
  if (!contract) throw new Error("event is not owned by the desktop shell");
  // The key joins the expected set only when the event has it, so events with and without a device
  // id both meet the exact comparison.
  const optional = Object.hasOwn(event, "device_id") ? ["device_id"] : [];
  // Comes before the rules, so that they can count on finding their fields. An extra key such as
  // "prompt" is refused here without being named in the error.
  if (!hasExactKeys(event, [...COMMON_KEYS, ...contract.keys, ...optional])) {
    throw new Error("event does not match its closed field set");
  }
  // The search stops at the first rule that does not hold. Later predicates are then never called,
  // which is what lets them build on earlier ones.
  const broken = [...COMMON_RULES, ...contract.rules].find(([, holds]) => !holds(event));
  if (broken) throw new Error(broken[0]);
  // The cast rests on the checks above: the name matched a contract, and the id, scope and notice
  // version each passed a rule. As nothing is copied, a change made to the object afterwards goes
  // unchecked.
  return event as DesktopTelemetryEvent;
}
