/**
 * The consent mirror: the one small file from which the recorders and the gateway learn what the user allows. The shell writes it
 * from `config.toml`, and the gateway may write it later. Whatever is in doubt means no.
 */
import { rmSync } from "node:fs";
import { dirname } from "node:path";
import { atomicWriteFile } from "../core/atomic-write-file.ts";
import { recordOf } from "../core/record.ts";
import { truthyEnv } from "../profile/boolean-settings.ts";
import {
  CURRENT_NOTICE_VERSION_BY_SCOPE,
  type TelemetryScope,
} from "../profile/config-toml/telemetry-consent.ts";
import {
  claimPrivateDirectory,
  readSmallJson,
  requireReplaceable,
  syncDirectoryBestEffort,
} from "./private-files.ts";
import { hasExactKeys, isSafeTelemetryVersion } from "./value-forms.ts";

const MAX_CONSENT_MIRROR_BYTES = 16_384;

export interface MirroredScopeConsent {
  /** Null when nobody has decided. */
  readonly enabled: boolean | null;
  /** The notice that the user has agreed to. Without a grant it is null, like the time. */
  readonly notice_version: string | null;
  readonly consented_at_utc: string | null;
  /** The scope is off, whatever the user has decided. */
  readonly forced_off: boolean;
}

export interface DesktopConsentMirror {
  readonly schema_version: 1;
  readonly reliability: MirroredScopeConsent;
  readonly growth: MirroredScopeConsent;
}

/** Why a scope is off, in the order in which they are looked for. */
type ConsentBlockReason =
  | "missing_or_invalid_mirror"
  | "environment_forced_off"
  | "forced_off"
  | "consent_unset"
  | "consent_declined"
  | "consent_incomplete"
  | "notice_stale";

export interface MirroredConsentResolution {
  readonly enabled: boolean;
  readonly noticeVersion: string | null;
  readonly consentedAtUtc: string | null;
  /** Null when enabled. */
  readonly blockReason: ConsentBlockReason | null;
}

const SCOPE_VETO = {
  reliability: "PELLOWMARSH_PRIVACY_DISABLE_RELIABILITY_DIAGNOSTICS",
  growth: "PELLOWMARSH_PRIVACY_DISABLE_PRODUCT_ANALYTICS",
} as const;
const VETOES = [
  "PELLOWMARSH_PRIVACY_DISABLE_NETWORK_OBSERVABILITY",
  "PELLOWMARSH_TELEMETRY_DISABLED",
  "DO_NOT_TRACK",
  "CI",
  "GITHUB_ACTIONS",
  "PELLOWMARSH_TESTING",
];

/** Whether the environment switches a scope off. That is never saved: without the variable, the user's choice holds again. */
export function environmentForcesOff(
  scope: TelemetryScope,
  environment: Readonly<NodeJS.ProcessEnv>,
): boolean {
  return (
    [...VETOES, SCOPE_VETO[scope]].some((name) => truthyEnv(environment[name])) ||
    Boolean(environment.PYTEST_CURRENT_TEST?.trim())
  );
}

/** The gateway writes times with microseconds. */
function isUtcConsentTimestamp(value: unknown): value is string {
  return (
    typeof value === "string" &&
    /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,6})?Z$/.test(value) &&
    !Number.isNaN(Date.parse(value))
  );
}

function parseScopeConsent(value: unknown): MirroredScopeConsent | null {
  const scope = recordOf(value);
  if (!scope || !hasExactKeys(scope, ["enabled", "notice_version", "consented_at_utc", "forced_off"])) {
    return null;
  }
  const { enabled, notice_version, consented_at_utc, forced_off } = scope;
  if (enabled !== null && typeof enabled !== "boolean") return null;
  if (notice_version !== null && !isSafeTelemetryVersion(notice_version)) return null;
  if (consented_at_utc !== null && !isUtcConsentTimestamp(consented_at_utc)) return null;
  if (typeof forced_off !== "boolean") return null;
  return { enabled, notice_version, consented_at_utc, forced_off };
}

/** Null when there is none that could be trusted. */
export function readConsentMirror(path: string): DesktopConsentMirror | null {
  const document = recordOf(readSmallJson(path, MAX_CONSENT_MIRROR_BYTES));
  if (!document || !hasExactKeys(document, ["schema_version", "reliability", "growth"])) return null;
  const reliability = parseScopeConsent(document.reliability);
  const growth = parseScopeConsent(document.growth);
  if (document.schema_version !== 1 || !reliability || !growth) return null;
  return { schema_version: 1, reliability, growth };
}

function blockReason(
  scope: TelemetryScope,
  consent: MirroredScopeConsent | undefined,
  environment: Readonly<NodeJS.ProcessEnv>,
): ConsentBlockReason | null {
  if (!consent) return "missing_or_invalid_mirror";
  if (environmentForcesOff(scope, environment)) return "environment_forced_off";
  if (consent.forced_off) return "forced_off";
  if (consent.enabled === null) return "consent_unset";
  if (!consent.enabled) return "consent_declined";
  if (consent.notice_version === null) return "consent_incomplete";
  return consent.notice_version === CURRENT_NOTICE_VERSION_BY_SCOPE[scope] ? null : "notice_stale";
}

/** What the user allows right now. Cheap enough to be asked before every write. */
export function resolveMirroredConsent(
  path: string,
  scope: TelemetryScope,
  environment: Readonly<NodeJS.ProcessEnv>,
): MirroredConsentResolution {
  const consent = readConsentMirror(path)?.[scope];
  const reason = blockReason(scope, consent, environment);
  return {
    enabled: reason === null,
    noticeVersion: consent?.notice_version ?? null,
    consentedAtUtc: consent?.consented_at_utc ?? null,
    blockReason: reason,
  };
}

/**
 * Replaces the mirror. When that fails, the old mirror is removed, because a missing one means no; the write fails all the same.
 * A link, or anything else that is no file, stays as it is.
 */
export async function writeConsentMirror(path: string, mirror: DesktopConsentMirror): Promise<void> {
  claimPrivateDirectory(dirname(path), "Consent mirror directory");
  requireReplaceable(path, "Consent mirror target");
  const text = JSON.stringify(mirror);
  // Most starts find it as it should be.
  if (JSON.stringify(readConsentMirror(path)) === text) return;
  try {
    await atomicWriteFile(path, `${text}\n`, 0o600);
  } catch (error) {
    rmSync(path, { force: true });
    throw error;
  }
  syncDirectoryBestEffort(dirname(path));
}
