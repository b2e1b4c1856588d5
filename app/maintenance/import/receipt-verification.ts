/** Asks the runtime which imports have committed, and reads its answer. A receipt is the only proof of one. */
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";
import { isImportTransactionId } from "../../profile/credential/desktop-credential.ts";
import { isKeyVariable } from "../../profile/credential/key-variable.ts";
import { parseJson } from "../../profile/parse-json.ts";
import type { Engine } from "../../profile/recovery/engine.ts";
import { RECOVERY_COMMAND_TIMEOUT_MS } from "../../profile/recovery/recovery-runner.ts";
import { resolvedPathsEqual } from "../../profile/recovery/resolved-paths.ts";
import type { MigrationReport, MigrationSourceKind } from "./import-pages.ts";
import { runMigrateCli } from "./migrate-runner.ts";
import { migrationReportValidationError, migrationTransactionIdFromReport } from "./migration-report.ts";
import { isReceiptList } from "./pending-setup-record.ts";

/** How an import is recognised. */
export interface ImportIdentity {
  readonly source: string;
  readonly sourceKind: MigrationSourceKind;
  readonly target: string;
}

/** How the imported profile reaches its models. Never a key. */
export interface ImportedProviderConnection {
  readonly provider: string;
  readonly model: string;
  readonly base_url: string;
  readonly api_key_env: string;
}

export interface ImportReceiptVerification {
  readonly outcome: "verified" | "not_found" | "invalid" | "unsafe";
  readonly stable_code: string;
  /** Empty unless one is verified. */
  readonly transaction_id: string;
  readonly matching_transaction_ids: readonly string[];
  readonly provider_connection: ImportedProviderConnection | null;
  readonly report: MigrationReport | null;
}

const KEYS = [
  "schema_version",
  "outcome",
  "stable_code",
  "source",
  "source_kind",
  "target",
  "transaction_id",
  "matching_transaction_ids",
  "provider_connection",
  "report",
];
const OUTCOMES = ["verified", "not_found", "invalid", "unsafe"] as const;

export interface ReceiptVerifierDeps {
  readonly engine: Pick<Engine, "start">;
  readonly profiles: Pick<DesktopProfiles, "active">;
}

/** With an id, only that import is looked for. The caller holds a writer slot. */
export async function verifyCommittedProfileImport(
  { engine, profiles }: ReceiptVerifierDeps,
  identity: ImportIdentity,
  { transactionId = null, excluded = [] }: VerificationOptions = {},
): Promise<ImportReceiptVerification> {
  const { source, sourceKind, target } = identity;
  const { ok, stdout } = await runMigrateCli(
    engine,
    profiles.active,
    [
      "verify-pellowmarsh-import",
      ...["--source", source, "--target", target, "--source-kind", sourceKind],
      ...(transactionId ? ["--transaction-id", transactionId] : []),
      ...excluded.flatMap((id) => ["--exclude-transaction-id", id]),
      "--json",
    ],
    RECOVERY_COMMAND_TIMEOUT_MS,
  );
  if (!ok) throw new Error("Import receipt verifier did not complete successfully.");
  return parseImportReceiptVerification(parseJson(stdout), identity);
}

export interface VerificationOptions {
  readonly transactionId?: string | null;
  readonly excluded?: readonly string[];
}

function parseImportReceiptVerification(
  value: unknown,
  { source, sourceKind, target }: ImportIdentity,
): ImportReceiptVerification {
  const document = recordOf(value);
  const isWhole =
    document !== null &&
    Object.keys(document).length === KEYS.length &&
    KEYS.every((key) => Object.hasOwn(document, key));
  if (!isWhole) throw new Error("Import receipt verifier returned an invalid protocol shape.");
  const { matching_transaction_ids: matching, stable_code, transaction_id } = document;
  const outcome = OUTCOMES.find((known) => known === document.outcome);
  const isPath = (path: unknown, expected: string) =>
    typeof path === "string" && resolvedPathsEqual(path, expected);
  if (
    document.schema_version !== 1 ||
    !outcome ||
    typeof stable_code !== "string" ||
    !stable_code ||
    !isPath(document.source, source) ||
    document.source_kind !== sourceKind ||
    !isPath(document.target, target) ||
    typeof transaction_id !== "string" ||
    !isReceiptList(matching)
  ) {
    throw new Error("Import receipt verifier returned invalid metadata.");
  }
  const connection = parseConnection(recordOf(document.provider_connection));
  const isVerified = outcome === "verified";
  const isConsistent = isVerified
    ? isImportTransactionId(transaction_id) &&
      matching.includes(transaction_id) &&
      recordOf(document.report) !== null
    : transaction_id === "" && document.report === null && document.provider_connection === null;
  if (!isConsistent) throw new Error("Import receipt verifier returned an inconsistent outcome.");
  const report = isVerified ? (document.report as MigrationReport) : null;
  if (report) {
    const refusal = migrationReportValidationError(report, { source, sourceKind, target, apply: true });
    if (refusal) throw new Error(refusal);
    if (migrationTransactionIdFromReport(report, target) !== transaction_id) {
      throw new Error("Import receipt report transaction is invalid.");
    }
  }
  return {
    outcome,
    stable_code,
    transaction_id,
    matching_transaction_ids: matching,
    provider_connection: connection,
    report,
  };
}

function parseConnection(value: Readonly<Record<string, unknown>> | null): ImportedProviderConnection | null {
  if (!value) return null;
  const { api_key_env, base_url, model, provider } = value;
  if (
    Object.keys(value).length !== 4 ||
    typeof provider !== "string" ||
    !provider.trim() ||
    typeof model !== "string" ||
    typeof base_url !== "string" ||
    typeof api_key_env !== "string" ||
    (api_key_env !== "" && !isKeyVariable(api_key_env))
  ) {
    throw new Error("Import receipt verifier returned an invalid provider connection.");
  }
  return { provider, model, base_url, api_key_env };
}
