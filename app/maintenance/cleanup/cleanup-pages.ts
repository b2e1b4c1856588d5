/** What pages ask of a clean-up, and what they get. */
import { recordOf } from "../../core/record.ts";

export const DESKTOP_CLEANUP_MODES = [
  "reset-current-settings",
  "delete-current-profile",
  "delete-all-user-data",
] as const;
export type DesktopCleanupMode = (typeof DESKTOP_CLEANUP_MODES)[number];

/** The user types this to have everything deleted. */
export const DELETE_ALL_CONFIRMATION = "DELETE ALL PELLOWMARSH DATA";

/** A place that a clean-up covers, whether anything is there or not. */
export interface DesktopCleanupItem {
  readonly kind: string;
  readonly path: string;
  readonly exists: boolean;
  readonly identity: string | null;
}

/** The one document that the gateway runtime's clean-up commands print. */
export interface DesktopCleanupReport {
  readonly schema_version: 1;
  /** A listing is "ready" or "blocked". A deletion ends "complete", "partial" or "blocked". */
  readonly outcome: "ready" | "blocked" | "complete" | "partial";
  /** The reason, for people who help. */
  readonly stable_code: string;
  readonly mode: DesktopCleanupMode;
  readonly items: readonly DesktopCleanupItem[];
  readonly transaction_id: string;
  readonly revision: number;
  /** A digest of everything that the listing covers. */
  readonly scope_fingerprint: string;
}

const PRIMARY = { kind: "primary", recoveryId: null } as const;

/** A listing that was taken for a page. */
export interface DesktopCleanupInspection {
  readonly ok: boolean;
  /** The page needs it to approve the listing. Null when the listing can't be approved. */
  readonly previewId: string | null;
  readonly report: DesktopCleanupReport;
  readonly profile: typeof PRIMARY;
}

export function inspectionOf(
  report: DesktopCleanupReport,
  previewId: string | null,
): DesktopCleanupInspection {
  return { ok: report.outcome === "ready", previewId, report, profile: PRIMARY };
}

export interface DesktopCleanupApplyResult extends Partial<Omit<DesktopCleanupInspection, "ok">> {
  readonly ok: boolean;
  /** Everything is deleted as soon as the application has ended. No page hears it: the end comes first. */
  readonly scheduled?: true;
  /** After a deletion that did not succeed: whether some of it was deleted. */
  readonly partial?: boolean;
  /** The user has answered "Cancel". */
  readonly aborted?: true;
  readonly detail?: string;
}

export function parseCleanupMode(value: unknown): DesktopCleanupMode {
  const mode = DESKTOP_CLEANUP_MODES.find((known) => known === recordOf(value)?.mode);
  if (!mode) throw new Error("Choose a supported Desktop cleanup action.");
  return mode;
}

export function parseCleanupPreviewId(value: unknown): string {
  const id = recordOf(value)?.previewId;
  return typeof id === "string" ? id : "";
}

export interface DesktopCleanupApplyRequest {
  readonly previewId: string;
  readonly acknowledged: boolean;
  /** The typed phrase. */
  readonly confirmation: string;
}

export function parseCleanupApplyRequest(value: unknown): DesktopCleanupApplyRequest {
  const { acknowledged, confirmation } = recordOf(value) ?? {};
  return {
    previewId: parseCleanupPreviewId(value),
    acknowledged: acknowledged === true,
    confirmation: typeof confirmation === "string" ? confirmation : "",
  };
}
