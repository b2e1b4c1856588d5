import { recordOf } from "../../core/record.ts";
import {
  DESKTOP_CLEANUP_MODES,
  type DesktopCleanupItem,
  type DesktopCleanupReport,
} from "./cleanup-pages.ts";

const OUTCOMES = ["ready", "blocked", "complete", "partial"] as const;

const isFilledText = (value: unknown): value is string => typeof value === "string" && value !== "";

function parseItem(value: unknown): DesktopCleanupItem {
  const { kind, path, exists, identity } = recordOf(value) ?? {};
  const isIdentity = identity === null || typeof identity === "string";
  if (!isFilledText(kind) || !isFilledText(path) || typeof exists !== "boolean" || !isIdentity) {
    throw new Error("Cleanup command returned an invalid inventory item.");
  }
  return { kind, path, exists, identity };
}

/** Reads the document of a clean-up command. No message of it echoes the document. */
export function parseDesktopCleanupProtocol(value: unknown): DesktopCleanupReport {
  const report = recordOf(value);
  if (report?.schema_version !== 1) {
    throw new Error("Cleanup command returned an unsupported protocol schema.");
  }
  const { items, revision, scope_fingerprint, stable_code, transaction_id } = report;
  const outcome = OUTCOMES.find((known) => known === report.outcome);
  const mode = DESKTOP_CLEANUP_MODES.find((known) => known === report.mode);
  if (!outcome || !mode) throw new Error("Cleanup command returned an invalid outcome or mode.");
  if (!isFilledText(stable_code)) throw new Error("Cleanup command omitted its stable code.");
  if (!isFilledText(transaction_id)) throw new Error("Cleanup command omitted its transaction id.");
  if (typeof revision !== "number" || !Number.isSafeInteger(revision) || revision < 0) {
    throw new Error("Cleanup command returned an invalid revision.");
  }
  if (typeof scope_fingerprint !== "string" || !/^[0-9a-f]{64}$/.test(scope_fingerprint)) {
    throw new Error("Cleanup command returned an invalid scope fingerprint.");
  }
  if (!Array.isArray(items)) throw new Error("Cleanup command returned an invalid inventory.");
  return {
    schema_version: 1,
    outcome,
    stable_code,
    mode,
    items: items.map(parseItem),
    transaction_id,
    revision,
    scope_fingerprint,
  };
}
