/** Judges what the runtime reports of an import. No message of it echoes the report. */
import { basename, dirname, join } from "node:path";
import { recordOf } from "../../core/record.ts";
import { isImportTransactionId } from "../../profile/credential/desktop-credential.ts";
import { parseJson } from "../../profile/parse-json.ts";
import { resolvedPathsEqual } from "../../profile/recovery/resolved-paths.ts";
import {
  type MigrationReport,
  type MigrationReportItem,
  type MigrationSourceKind,
  migrationSourceKind,
} from "./import-pages.ts";

const ITEM_STATUSES = ["migrated", "planned", "skipped", "error"];
const LISTS = ["candidates", "config_transforms", "secret_relocations", "paused_jobs", "notes"];
const PREFLIGHT = {
  source_gateway_running: "boolean",
  target_gateway_running: "boolean",
  schema_ahead: "boolean",
  disk_required_bytes: "number",
  disk_free_bytes: "number",
};
const DETAIL_LIMIT = 1_000;

const DESKTOP_MIGRATION_FAILURE_CODES = [
  "source_snapshot_locked",
  "source_snapshot_changed",
  "source_snapshot_unreadable",
  "migration_apply_failed",
  "gateway_restart_failed",
];

/** Which import a report has to speak of. */
export interface MigrationReportExpectation {
  readonly source: string;
  readonly sourceKind?: MigrationSourceKind;
  readonly target: string;
  readonly apply: boolean;
}

export interface MigrationReportFailure {
  readonly failureCode: string;
  readonly failureStage: "preflight" | "apply";
  readonly detail: string;
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function isReportItem(value: unknown): boolean {
  const item = recordOf(value);
  const isTextOrNull = (text: unknown) => text === null || isText(text);
  return (
    item !== null &&
    isText(item.kind) &&
    isText(item.status) &&
    ITEM_STATUSES.includes(item.status) &&
    isText(item.reason) &&
    isTextOrNull(item.source) &&
    isTextOrNull(item.destination) &&
    recordOf(item.details) !== null
  );
}

/** The report that a command has printed. The refusal says what is wrong with it. Without any document, both are null. */
export function readMigrationReport(
  output: string,
  expected: MigrationReportExpectation,
): { readonly report: MigrationReport | null; readonly refusal: string | null } {
  let document: Readonly<Record<string, unknown>> | null;
  try {
    document = recordOf(parseJson(output));
  } catch {
    document = null;
  }
  const refusal = document && migrationReportValidationError(document, expected);
  return { refusal, report: refusal === null ? (document as MigrationReport | null) : null };
}

export function migrationReportValidationError(
  value: unknown,
  { source, sourceKind, target, apply }: MigrationReportExpectation,
): string | null {
  const report = recordOf(value);
  if (!report) return "migration report root is not an object";
  const isPath = (path: unknown, expected: string) => isText(path) && resolvedPathsEqual(path, expected);
  if (!isPath(report.source, source)) return "migration report source does not match the approved preview";
  const kind = migrationSourceKind(report.source_kind);
  if (!kind || (sourceKind && kind !== sourceKind)) return "migration report source kind is invalid";
  if (!isPath(report.target, target)) return "migration report target does not match the desktop profile";
  if (report.apply !== apply) return "migration report apply mode is invalid";
  if (!isText(report.output_dir)) return "migration report output directory is invalid";
  if (!Array.isArray(report.items)) return "migration report items are missing";
  if (!report.items.every(isReportItem)) return "migration report contains an invalid item";
  const damaged = LISTS.find((key) => !Array.isArray(report[key]));
  if (damaged) return `migration report ${damaged} is invalid`;
  const preflight = recordOf(report.preflight);
  const isSound = Object.entries(PREFLIGHT).every(([key, type]) => typeof preflight?.[key] === type);
  return isSound ? null : "migration report preflight data is invalid";
}

export function migrationReportErrors({ items }: MigrationReport): MigrationReportItem[] {
  return items.filter(({ status }) => status === "error");
}

/** What the report says of the first thing that went wrong. */
export function migrationFailureFromReport(report: MigrationReport): MigrationReportFailure | null {
  const [error] = migrationReportErrors(report);
  if (!error) return null;
  const { details, kind, reason } = error;
  const isPreflight = kind.startsWith("preflight/") || kind === "source" || kind === "target";
  const code = DESKTOP_MIGRATION_FAILURE_CODES.find((known) => known === details.stable_code);
  return {
    failureCode: code ?? "migration_apply_failed",
    failureStage: isPreflight ? "preflight" : "apply",
    detail: reason.trim().slice(0, DETAIL_LIMIT) || "Data transfer did not complete.",
  };
}

/** Where the runtime publishes what it has imported into a home. */
function migrationReceiptRoot(home: string): string {
  return join(home, "migration", "pellowmarsh");
}

/** The id of the import that the report is about. Null unless its output lies where the home keeps receipts. */
export function migrationTransactionIdFromReport(
  { output_dir }: MigrationReport,
  home: string,
): string | null {
  const id = basename(output_dir);
  const isReceipt = resolvedPathsEqual(dirname(output_dir), migrationReceiptRoot(home));
  return isImportTransactionId(id) && isReceipt ? id : null;
}

/**
 * The shell stops its own gateway before an import, so an error about that one is only a skipped item. Any other gateway stays an
 * error.
 */
export function normalizeOwnedDesktopTargetGatewayPreview(
  report: MigrationReport,
  home: string,
): MigrationReport {
  const { preflight } = report;
  if (preflight.source_gateway_running || !preflight.target_gateway_running) return report;
  const isOwnGateway = (item: MigrationReportItem) =>
    item.kind === "preflight/gateway" &&
    item.status === "error" &&
    item.source !== null &&
    resolvedPathsEqual(item.source, home) &&
    item.destination === null &&
    item.reason === "a gateway is running on the target home; stop it and re-run";
  if (report.items.filter(isOwnGateway).length !== 1) return report;
  const reason = "Desktop owns the target gateway and will stop it before apply";
  const items = report.items.map((item) =>
    isOwnGateway(item) ? { ...item, status: "skipped" as const, reason } : item,
  );
  return { ...report, items };
}

/** Whether the import may begin. The user can overrule only one error, that the target holds data, and then has to. */
export function migrationPreviewAllowsApply(report: MigrationReport, overwrite: boolean): boolean {
  const errors = migrationReportErrors(report);
  if (errors.length === 0) return !overwrite;
  return overwrite && errors.length === 1 && errors[0]?.kind === "preflight/target";
}

/** The first line that a command has printed for people. */
export function firstMeaningfulLine(errorOutput: string): string {
  const line = errorOutput
    .split("\n")
    .map((each) => each.trim())
    .find((each) => each && !/^[{[]/.test(each));
  return line?.slice(0, DETAIL_LIMIT) ?? "The migration command did not return a valid result.";
}
