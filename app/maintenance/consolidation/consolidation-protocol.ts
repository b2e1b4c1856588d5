/** The one document that a merge of older profiles prints, and its parser. No message of it echoes the document. */
import { isRecoveryProfileId } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";

/** "noop" may still name a credential that an earlier merge has left to adopt; "blocked" says why in `errors`. */
const DESKTOP_PROFILE_CONSOLIDATION_OUTCOMES = ["noop", "consolidated", "blocked"] as const;
const DESKTOP_CREDENTIAL_ADOPTION_STATUSES = ["pending", "complete", "not_required"] as const;

export interface DesktopProfileConsolidationResult {
  readonly outcome: (typeof DESKTOP_PROFILE_CONSOLIDATION_OUTCOMES)[number];
  readonly stable_code: string;
  readonly primary_home: string;
  readonly credential_adoption_status: (typeof DESKTOP_CREDENTIAL_ADOPTION_STATUSES)[number];
  /** The older profile whose credential the primary one should take over, and the archived file with it. */
  readonly configuration_source_recovery_id: string | null;
  readonly configuration_source_credential_path: string | null;
  readonly configuration_source_credential_sha256: string | null;
  readonly configuration_source_credential_size: number | null;
  readonly backup_path: string | null;
  readonly receipt_path: string | null;
  readonly consumed_recovery_ids: readonly string[];
  readonly revision: number;
  readonly errors: readonly string[];
}

const TEXTS_OR_NULL = [
  "configuration_source_recovery_id",
  "configuration_source_credential_path",
  "configuration_source_credential_sha256",
  "backup_path",
  "receipt_path",
] as const;

function check(isSound: boolean, fault: string): asserts isSound {
  if (!isSound) throw new Error(`Desktop profile consolidation ${fault}.`);
}

function isCount(value: unknown): value is number {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= 0;
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

export function parseDesktopProfileConsolidationProtocol(value: unknown): DesktopProfileConsolidationResult {
  const result = recordOf(value);
  check(result?.schema_version === 1, "returned an unsupported protocol schema");
  const { stable_code, primary_home, revision, errors, consumed_recovery_ids: consumed } = result;
  const outcome = DESKTOP_PROFILE_CONSOLIDATION_OUTCOMES.find((known) => known === result.outcome);
  check(outcome !== undefined, "returned an invalid outcome");
  check(isText(stable_code) && stable_code !== "", "omitted its stable code");
  check(isText(primary_home) && primary_home !== "", "omitted the primary home");
  const status = DESKTOP_CREDENTIAL_ADOPTION_STATUSES.find(
    (known) => known === result.credential_adoption_status,
  );
  check(status !== undefined, "returned an invalid credential adoption status");
  const texts = Object.fromEntries(
    TEXTS_OR_NULL.map((key) => {
      const text = result[key];
      check(text === null || isText(text), `returned an invalid ${key}`);
      return [key, text];
    }),
  ) as Record<(typeof TEXTS_OR_NULL)[number], string | null>;
  const size = result.configuration_source_credential_size;
  check(isSoundSource(texts, size), "returned an invalid credential source");
  check(Array.isArray(consumed), "returned invalid consumed profile ids");
  check(consumed.every(isRecoveryProfileId), "returned an invalid consumed profile id");
  check(new Set(consumed).size === consumed.length, "returned duplicate consumed profile ids");
  const source = texts.configuration_source_recovery_id?.toLowerCase();
  check(
    source === undefined || consumed.some((id) => id.toLowerCase() === source),
    "returned an unconsumed configuration source",
  );
  check(isCount(revision), "returned an invalid revision");
  check(Array.isArray(errors) && errors.every(isText), "returned invalid errors");
  const parsed = {
    outcome,
    stable_code,
    primary_home,
    credential_adoption_status: status,
    ...texts,
    configuration_source_credential_size: size,
    consumed_recovery_ids: consumed,
    revision,
    errors,
  };
  check(isConsistent(parsed), "returned inconsistent outcome metadata");
  return parsed;
}

function isSoundSource(
  texts: Pick<DesktopProfileConsolidationResult, (typeof TEXTS_OR_NULL)[number]>,
  size: unknown,
): size is number | null {
  const {
    configuration_source_recovery_id: id,
    configuration_source_credential_path: path,
    configuration_source_credential_sha256: digest,
  } = texts;
  return (
    (id === null || isRecoveryProfileId(id)) &&
    (path === null || id !== null) &&
    (digest === null || /^[0-9a-f]{64}$/.test(digest)) &&
    (size === null || isCount(size))
  );
}

function isConsistent(result: DesktopProfileConsolidationResult): boolean {
  const { outcome, credential_adoption_status: status, consumed_recovery_ids: consumed } = result;
  const hasSource = result.configuration_source_credential_path !== null;
  const hasBackup = result.backup_path !== null;
  const isOutcomeSound = {
    noop: true,
    consolidated: hasBackup && consumed.length > 0 && status === (hasSource ? "pending" : "not_required"),
    blocked:
      result.configuration_source_recovery_id === null &&
      !hasSource &&
      consumed.length === 0 &&
      !hasBackup &&
      status === "not_required",
  }[outcome];
  return (
    isOutcomeSound &&
    hasBackup === (result.receipt_path !== null) &&
    (!hasSource || hasBackup) &&
    hasSource === (result.configuration_source_credential_sha256 !== null) &&
    hasSource === (result.configuration_source_credential_size !== null) &&
    (status !== "pending" || hasSource) &&
    (status !== "not_required" || !hasSource)
  );
}
