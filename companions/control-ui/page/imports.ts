/** An import of an older installation as the desktop describes it, and the words for the user. */

export type SourceKind = "cli-home" | "desktop-home" | "windows-portable";

export interface Candidate {
  readonly kind: SourceKind;
  readonly path: string;
  readonly version: string | null;
  readonly estimated_activity_at: string | null;
  readonly session_count: number | null;
  readonly size_bytes: number | null;
  readonly previously_imported: boolean;
}

interface ReportItem {
  readonly kind: string;
  readonly status: "migrated" | "planned" | "skipped" | "error";
  readonly reason: string;
  readonly source: string | null;
}

export interface Summary {
  readonly ok: boolean;
  readonly candidates?: readonly Candidate[];
  readonly candidate: Candidate | null;
  readonly report: { readonly items: readonly ReportItem[]; readonly notes: readonly unknown[] } | null;
  readonly previewId?: string;
  readonly raw?: string;
}

/** The answer to a run, or what the desktop has kept of it. */
export interface ImportResult {
  /** Missing when nothing was touched. */
  readonly id?: string;
  readonly ok: boolean;
  readonly aborted?: boolean;
  readonly migrationApplied?: boolean;
  readonly requiresProviderSetup?: boolean;
  readonly source?: string;
  readonly credentialBackupPath?: string;
  readonly detail?: string;
}

export const KINDS: Readonly<Record<SourceKind, string>> = {
  "cli-home": "Command line",
  "desktop-home": "Another desktop application",
  "windows-portable": "Portable version for Windows",
};

export const errorsOf = ({ report }: Summary) =>
  report?.items.filter(({ status }) => status === "error") ?? [];

/** Whether an import would replace data of the profile, and nothing else stands in its way. */
export function replacesData(summary: Summary): boolean {
  const errors = errorsOf(summary);
  return errors.length === 1 && errors[0]?.kind === "preflight/target";
}

/** How it went, in one sentence. */
export function outcomeOf({ detail, migrationApplied, ok, requiresProviderSetup }: ImportResult): string {
  if (!migrationApplied) return `Nothing was imported, and your data is as it was. ${detail ?? ""}`.trim();
  if (!ok) return `Your data was imported, but something is still missing. ${detail ?? ""}`.trim();
  const next = "Only the key of your model service is missing: it stays with the old installation.";
  return `Your older installation is here now. ${requiresProviderSetup ? next : ""}`.trim();
}
