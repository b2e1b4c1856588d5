/**
 * The user's telemetry consent as `config.toml` keeps it in `[privacy]`. Pure functions of text: the file is read and
 * committed elsewhere. What cannot be decided counts as declined.
 */

export interface TelemetryScopeConsent {
  /** Null when the user made no choice. */
  readonly enabled: boolean | null;
  /** Only of a grant, like the time. */
  readonly noticeVersion: string | null;
  readonly consentedAtUtc: string | null;
}

export interface DesktopTelemetryConsent {
  readonly reliability: TelemetryScopeConsent;
  readonly growth: TelemetryScopeConsent;
}

const SCOPES = {
  reliability: {
    enabled: "reliability_diagnostics_enabled",
    notice: "reliability_notice_version",
    time: "reliability_consented_at_utc",
    currentNotice: "reliability-v1",
    payload: "reliabilityDiagnosticsEnabled",
  },
  growth: {
    enabled: "product_analytics_enabled",
    notice: "product_analytics_notice_version",
    time: "product_analytics_consented_at_utc",
    currentNotice: "growth-v2",
    payload: "productAnalyticsEnabled",
  },
} as const;
type Scope = (typeof SCOPES)[keyof typeof SCOPES];

const SCOPED_KEYS = new Set<string>(
  Object.values(SCOPES).flatMap(({ enabled, notice, time }) => [enabled, notice, time]),
);
const UNSET: TelemetryScopeConsent = { enabled: null, noticeVersion: null, consentedAtUtc: null };
const ASSIGNMENT = /^(?:([A-Za-z0-9_-]+)|"([A-Za-z0-9_-]+)"|'([A-Za-z0-9_-]+)')\s*=\s*(.*)$/;

function unquoteTomlString(text: string): string | null {
  if (text.length < 2 || text[0] !== text.at(-1)) return null;
  if (text[0] === "'") return text.slice(1, -1);
  if (text[0] !== '"') return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** Whether a trimmed line is a table's header, and if so whether that table is `[privacy]`. */
function headerOf(line: string): "privacy" | "other" | null {
  if (/^\[\[[^\]]+\]\]\s*(?:#.*)?$/.test(line)) return "other";
  const name = /^\[\s*([^\]]+?)\s*\]\s*(?:#.*)?$/.exec(line)?.[1];
  if (name === undefined) return null;
  return name === "privacy" || unquoteTomlString(name) === "privacy" ? "privacy" : "other";
}

function assignmentOf(line: string): { readonly key: string; readonly value: string } | null {
  const match = ASSIGNMENT.exec(line);
  const key = match?.[1] ?? match?.[2] ?? match?.[3];
  return key === undefined ? null : { key, value: (match?.[4] ?? "").replace(/#.*$/, "").trim() };
}

function privacyAssignments(text: string | null): ReadonlyMap<string, string> {
  const assignments = new Map<string, string>();
  let isInside = false;
  for (const line of (text ?? "").split(/\r?\n/).map((part) => part.trim())) {
    const header = headerOf(line);
    if (header) isInside = header === "privacy";
    const assignment = isInside && !header ? assignmentOf(line) : null;
    if (assignment) assignments.set(assignment.key, assignment.value);
  }
  return assignments;
}

export function emptyDesktopTelemetryConsent(): DesktopTelemetryConsent {
  return { reliability: UNSET, growth: UNSET };
}

/** The choices that the text records. */
export function parseDesktopTelemetryConsent(text: string | null): DesktopTelemetryConsent {
  const assignments = privacyAssignments(text);
  const read = (scope: Scope): TelemetryScopeConsent => {
    const value = assignments.get(scope.enabled)?.toLowerCase();
    if (value !== "true") return { ...UNSET, enabled: value === "false" ? false : null };
    return {
      enabled: true,
      noticeVersion: unquoteTomlString(assignments.get(scope.notice) ?? ""),
      consentedAtUtc: unquoteTomlString(assignments.get(scope.time) ?? ""),
    };
  };
  return { reliability: read(SCOPES.reliability), growth: read(SCOPES.growth) };
}

/** Whether the settings save or onboarding brought a choice of its own, whatever its value. */
export function carriesTelemetryConsentChoice(payload: object): boolean {
  return Object.values(SCOPES).some((scope) => Object.hasOwn(payload, scope.payload));
}

/** The consent after a payload's explicit choices. An absent choice leaves its scope as it was. */
export function applyDesktopTelemetryConsentPayload(
  consent: DesktopTelemetryConsent,
  payload: object,
  nowUtc: string,
): DesktopTelemetryConsent {
  const apply = (current: TelemetryScopeConsent, scope: Scope): TelemetryScopeConsent => {
    const choice: unknown = Object.hasOwn(payload, scope.payload)
      ? (payload as Record<string, unknown>)[scope.payload]
      : null;
    if (typeof choice !== "boolean") return current;
    if (!choice) return { ...UNSET, enabled: false };
    return { enabled: true, noticeVersion: scope.currentNotice, consentedAtUtc: nowUtc };
  };
  return {
    reliability: apply(consent.reliability, SCOPES.reliability),
    growth: apply(consent.growth, SCOPES.growth),
  };
}

/** Dotted keys, inline tables and sub-tables of `privacy` are beyond this reader. */
function requiresAuthoritativePrivacyParse(text: string): boolean {
  return /^[ \t]*(?:(?:privacy|"privacy"|'privacy')[ \t]*[.=]|\[[ \t]*(?:privacy|"privacy"|'privacy')[ \t]*\.)/m.test(
    text,
  );
}

/** What really holds: both scopes follow the network-reporting setting unless one of them is declined. */
export function resolveDesktopTelemetryConsent(
  text: string | null,
  networkObservabilityDisabled: boolean,
  consent: DesktopTelemetryConsent = parseDesktopTelemetryConsent(text),
): DesktopTelemetryConsent {
  const assignments = privacyAssignments(text);
  const isInvalid = Object.values(SCOPES).some((scope) => {
    const value = assignments.get(scope.enabled);
    return value !== undefined && value !== "true" && value !== "false";
  });
  const enabled =
    !networkObservabilityDisabled &&
    !requiresAuthoritativePrivacyParse(text ?? "") &&
    !isInvalid &&
    consent.reliability.enabled !== false &&
    consent.growth.enabled !== false;
  const effective = (scope: Scope): TelemetryScopeConsent => ({
    enabled,
    noticeVersion: enabled ? scope.currentNotice : null,
    consentedAtUtc: null,
  });
  return { reliability: effective(SCOPES.reliability), growth: effective(SCOPES.growth) };
}

function scopeTomlLines(scope: Scope, consent: TelemetryScopeConsent): string[] {
  if (consent.enabled === null) return [];
  if (!consent.enabled) return [`${scope.enabled} = false`];
  const lines = [`${scope.enabled} = true`];
  if (consent.noticeVersion !== null)
    lines.push(`${scope.notice} = ${JSON.stringify(consent.noticeVersion)}`);
  if (consent.consentedAtUtc !== null)
    lines.push(`${scope.time} = ${JSON.stringify(consent.consentedAtUtc)}`);
  return lines;
}

function scopedTomlLines(consent: DesktopTelemetryConsent): string[] {
  return [
    ...scopeTomlLines(SCOPES.reliability, consent.reliability),
    ...scopeTomlLines(SCOPES.growth, consent.growth),
  ];
}

/** The `[privacy]` table of a regenerated `config.toml`; no lines when there is nothing to say. */
export function desktopPrivacyTomlLines(
  networkObservabilityDisabled: boolean,
  consent: DesktopTelemetryConsent,
  includeNetworkObservability: boolean,
): string[] {
  const scoped = scopedTomlLines(consent);
  if (!includeNetworkObservability && scoped.length === 0) return [];
  const network = includeNetworkObservability
    ? [`disable_network_observability = ${networkObservabilityDisabled}`]
    : [];
  return ["", "[privacy]", ...network, ...scoped];
}

/** Replaces only the consent keys of an imported file, which the shell may not regenerate. */
export function replaceDesktopTelemetryConsentInPrivacy(
  text: string,
  consent: DesktopTelemetryConsent,
): string {
  if (requiresAuthoritativePrivacyParse(text)) {
    // A second definition of the table would make the whole file invalid.
    throw new Error("The privacy settings of this configuration can only be changed by hand.");
  }
  const lineEnd = text.includes("\r\n") ? "\r\n" : "\n";
  const endsWithBreak = text.endsWith("\n");
  const lines = text.split(/\r?\n/);
  if (endsWithBreak) lines.pop();
  const scoped = scopedTomlLines(consent);
  const start = lines.findIndex((line) => headerOf(line.trim()) === "privacy");
  let result: string[];
  if (start < 0) {
    const gap = lines.length > 0 && lines.at(-1)?.trim() ? [""] : [];
    result = [...lines, ...gap, "[privacy]", ...scoped];
  } else {
    const next = lines.findIndex((line, index) => index > start && headerOf(line.trim()) !== null);
    const end = next < 0 ? lines.length : next;
    const kept = lines
      .slice(start + 1, end)
      .filter((line) => !SCOPED_KEYS.has(assignmentOf(line.trim())?.key ?? ""));
    while (kept.length > 0 && !kept.at(-1)?.trim()) kept.pop();
    const rest = lines.slice(end);
    result = [...lines.slice(0, start + 1), ...kept, ...scoped, ...(rest.length > 0 ? ["", ...rest] : [])];
  }
  return result.join(lineEnd) + (endsWithBreak ? lineEnd : "");
}
