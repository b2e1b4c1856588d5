/**
 * The user's telemetry consent as `config.toml` keeps it in `[privacy]`. Pure functions of text: the file is read and
 * committed elsewhere. What cannot be decided counts as declined.
 */
import { desktopTomlStructure, type TomlLine, tomlPathRoot } from "./toml-scanner.ts";

export interface TelemetryScopeConsent {
  /** Null when the user made no choice. */
  readonly enabled: boolean | null;
  /** The notice that the user has agreed to. Without a grant it is null, like the time. */
  readonly noticeVersion: string | null;
  readonly consentedAtUtc: string | null;
}

export interface DesktopTelemetryConsent {
  readonly reliability: TelemetryScopeConsent;
  readonly growth: TelemetryScopeConsent;
}

/** The notice that a grant refers to. One on an older notice does not count. */
export const CURRENT_NOTICE_VERSION_BY_SCOPE = {
  reliability: "reliability-v1",
  growth: "growth-v2",
} as const;

export type TelemetryScope = keyof typeof CURRENT_NOTICE_VERSION_BY_SCOPE;

const SCOPES = {
  reliability: {
    enabled: "reliability_diagnostics_enabled",
    notice: "reliability_notice_version",
    time: "reliability_consented_at_utc",
    currentNotice: CURRENT_NOTICE_VERSION_BY_SCOPE.reliability,
    payload: "reliabilityDiagnosticsEnabled",
  },
  growth: {
    enabled: "product_analytics_enabled",
    notice: "product_analytics_notice_version",
    time: "product_analytics_consented_at_utc",
    currentNotice: CURRENT_NOTICE_VERSION_BY_SCOPE.growth,
    payload: "productAnalyticsEnabled",
  },
} as const;
type Scope = (typeof SCOPES)[keyof typeof SCOPES];

/** The assignments of `[privacy]` that record consent. */
export const SCOPED_KEYS: ReadonlySet<string> = new Set(
  Object.values(SCOPES).flatMap(({ enabled, notice, time }) => [enabled, notice, time]),
);
const UNSET: TelemetryScopeConsent = { enabled: null, noticeVersion: null, consentedAtUtc: null };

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

function opensPrivacy({ section, text }: TomlLine): boolean {
  return section === "privacy" && !text.trim().startsWith("[[");
}

function privacyAssignments(text: string | null): ReadonlyMap<string, string> {
  const assignments = new Map<string, string>();
  let isInside = false;
  for (const line of desktopTomlStructure(text ?? "")) {
    if (line.section !== null) isInside = opensPrivacy(line);
    else if (isInside && line.key !== null) {
      assignments.set(line.key, line.text.slice(line.valueStart).replace(/#.*$/, "").trim());
    }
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
  const lines = desktopTomlStructure(text);
  const firstHeader = lines.findIndex(({ section }) => section !== null);
  return lines.some(({ key, section }, index) => {
    const isTopLevel = firstHeader < 0 || index < firstHeader;
    return (
      section?.startsWith("privacy\0") || (isTopLevel && key !== null && tomlPathRoot(key) === "privacy")
    );
  });
}

/** What really holds: both scopes follow the network-reporting setting unless one of them is declined. */
export function resolveDesktopTelemetryConsent(
  text: string | null,
  networkObservabilityDisabled: boolean,
  consent: DesktopTelemetryConsent,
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
  const structure = desktopTomlStructure(text);
  const scoped = scopedTomlLines(consent);
  const start = structure.findIndex(opensPrivacy);
  let result: string[];
  if (start < 0) {
    const gap = lines.length > 0 && lines.at(-1)?.trim() ? [""] : [];
    result = [...lines, ...gap, "[privacy]", ...scoped];
  } else {
    const next = structure.findIndex(({ section }, index) => index > start && section !== null);
    const end = next < 0 ? lines.length : next;
    const kept = lines
      .slice(start + 1, end)
      .filter((_, index) => !SCOPED_KEYS.has(structure[start + 1 + index]?.key ?? ""));
    while (kept.length > 0 && !kept.at(-1)?.trim()) kept.pop();
    const rest = lines.slice(end);
    result = [...lines.slice(0, start + 1), ...kept, ...scoped, ...(rest.length > 0 ? ["", ...rest] : [])];
  }
  return result.join(lineEnd) + (endsWithBreak ? lineEnd : "");
}
