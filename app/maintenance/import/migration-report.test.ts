import { expect, test } from "vitest";
import type { MigrationReport, MigrationReportItem } from "./import-pages.ts";
import {
  firstMeaningfulLine,
  migrationFailureFromReport,
  migrationPreviewAllowsApply,
  migrationReportValidationError,
  migrationTransactionIdFromReport,
  normalizeOwnedDesktopTargetGatewayPreview,
} from "./migration-report.ts";

const HOME = "/data/pellowmarsh";
const ID = "11111111-2222-4333-8444-55555555abcd";
const item = (kind: string, changes: Partial<MigrationReportItem> = {}): MigrationReportItem => ({
  kind,
  status: "error",
  reason: "",
  source: null,
  destination: null,
  details: {},
  ...changes,
});
const REPORT: MigrationReport = {
  source: "/old",
  source_kind: "cli-home",
  target: HOME,
  apply: false,
  output_dir: `${HOME}/migration/pellowmarsh/${ID}`,
  items: [item("data", { status: "planned" })],
  candidates: [],
  config_transforms: [],
  secret_relocations: [],
  paused_jobs: [],
  notes: [],
  preflight: {
    source_gateway_running: false,
    target_gateway_running: true,
    schema_ahead: false,
    disk_required_bytes: 1,
    disk_free_bytes: 2,
  },
};
const expected = { source: "/old/", sourceKind: "cli-home", target: HOME, apply: false } as const;
const withItems = (...items: MigrationReportItem[]) => ({ ...REPORT, items });

test.each([
  [REPORT, null],
  [[], "root is not an object"],
  [{ ...REPORT, source: "/other" }, "source does not match the approved preview"],
  [{ ...REPORT, source_kind: "desktop-home" }, "source kind is invalid"],
  [{ ...REPORT, target: "/other" }, "target does not match the desktop profile"],
  [{ ...REPORT, apply: true }, "apply mode is invalid"],
  [{ ...REPORT, output_dir: null }, "output directory is invalid"],
  [{ ...REPORT, items: {} }, "items are missing"],
  [{ ...REPORT, items: [{ ...item("x"), destination: undefined }] }, "contains an invalid item"],
  [{ ...REPORT, paused_jobs: undefined }, "paused_jobs is invalid"],
  [{ ...REPORT, preflight: { ...REPORT.preflight, disk_free_bytes: "2" } }, "preflight data is invalid"],
])("a report must speak of this import, and leave nothing out: %#", (report, message) => {
  expect(migrationReportValidationError(report, expected)).toBe(message && `migration report ${message}`);
});

test("only data at the target can be overruled, and then has to be", () => {
  const filled = item("preflight/target");
  const allows = (...items: MigrationReportItem[]) =>
    [false, true].map((overwrite) => migrationPreviewAllowsApply(withItems(...items), overwrite));
  expect(allows()).toEqual([true, false]);
  expect(allows(filled)).toEqual([false, true]);
  expect(allows(filled, item("source"))).toEqual([false, false]);
  expect(allows(item("preflight/gateway"))).toEqual([false, false]);
});

test("a gateway of our own is no obstacle, and anybody else's is", () => {
  const reason = "a gateway is running on the target home; stop it and re-run";
  const running = item("preflight/gateway", { source: HOME, reason });
  const corrected = (...items: MigrationReportItem[]) =>
    normalizeOwnedDesktopTargetGatewayPreview(withItems(...items), HOME).items.map(({ status }) => status);
  expect(corrected(running)).toEqual(["skipped"]);
  expect(corrected(running, running)).toEqual(["error", "error"]);
  expect(corrected({ ...running, source: "/other" })).toEqual(["error"]);
});

test("says what went wrong first", () => {
  const failure = (changes: Partial<MigrationReportItem>, kind = "data") =>
    migrationFailureFromReport(withItems(item(kind, changes), item("source")));
  expect(failure({ details: { stable_code: "source_snapshot_locked" }, reason: " locked " })).toEqual({
    failureCode: "source_snapshot_locked",
    failureStage: "apply",
    detail: "locked",
  });
  expect(failure({ details: { stable_code: "other" } }, "target")).toEqual({
    failureCode: "migration_apply_failed",
    failureStage: "preflight",
    detail: "Data transfer did not complete.",
  });
  expect(migrationFailureFromReport(REPORT)).toBeNull();
  expect(firstMeaningfulLine('\r\n{"a": 1}\r\n  It broke.  \r\nmore')).toBe("It broke.");
  expect(firstMeaningfulLine("[1]")).toBe("The migration command did not return a valid result.");
});

test("names an import only when its receipt is where receipts are", () => {
  expect(migrationTransactionIdFromReport(REPORT, HOME)).toBe(ID);
  expect(migrationTransactionIdFromReport({ ...REPORT, output_dir: `/tmp/${ID}` }, HOME)).toBeNull();
  const other = REPORT.output_dir.replace(ID, "latest");
  expect(migrationTransactionIdFromReport({ ...REPORT, output_dir: other }, HOME)).toBeNull();
});
