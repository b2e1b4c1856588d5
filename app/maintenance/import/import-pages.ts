/** What pages learn of an import, and what they ask of it. */
import { recordOf } from "../../core/record.ts";

const MIGRATION_SOURCE_KINDS = ["cli-home", "desktop-home", "windows-portable"] as const;
export type MigrationSourceKind = (typeof MIGRATION_SOURCE_KINDS)[number];

export function migrationSourceKind(value: unknown): MigrationSourceKind | null {
  return MIGRATION_SOURCE_KINDS.find((kind) => kind === value) ?? null;
}

/** An older installation. The runtime reads and writes the same record. */
export interface LegacyImportCandidate {
  readonly kind: MigrationSourceKind;
  readonly path: string;
  readonly version: string | null;
  readonly estimated_activity_at: string | null;
  readonly session_count: number | null;
  readonly size_bytes: number | null;
  readonly previously_imported: boolean;
}

export interface MigrationReportItem {
  readonly kind: string;
  readonly status: "migrated" | "planned" | "skipped" | "error";
  readonly reason: string;
  readonly source: string | null;
  readonly destination: string | null;
  readonly details: Readonly<Record<string, unknown>>;
}

/** What an import would do or has done, as the runtime tells it. The lists are for the page to show. */
export interface MigrationReport {
  readonly source: string;
  readonly source_kind: MigrationSourceKind;
  readonly target: string;
  readonly apply: boolean;
  readonly output_dir: string;
  readonly items: readonly MigrationReportItem[];
  readonly candidates: readonly unknown[];
  readonly config_transforms: readonly unknown[];
  readonly secret_relocations: readonly unknown[];
  readonly paused_jobs: readonly unknown[];
  readonly notes: readonly unknown[];
  readonly preflight: {
    readonly source_gateway_running: boolean;
    readonly target_gateway_running: boolean;
    readonly schema_ahead: boolean;
    readonly disk_required_bytes: number;
    readonly disk_free_bytes: number;
    readonly session_count?: unknown;
  };
}

export interface DesktopMigrationSummary {
  readonly ok: boolean;
  /** Missing when the page may not ask. */
  readonly candidates?: readonly LegacyImportCandidate[];
  readonly candidate: LegacyImportCandidate | null;
  readonly report: MigrationReport | null;
  /** There is no report yet: the user has to choose an installation first. */
  readonly requiresSelection?: true;
  /** The page sends this back when the user wants to import what was shown. */
  readonly previewId?: string;
  /** Why there is no report. */
  readonly raw?: string;
}

export type DesktopMigrationBrowseResult =
  | { readonly ok: true; readonly candidate: LegacyImportCandidate }
  | { readonly ok: false; readonly aborted: true }
  | { readonly ok: false; readonly error: string };

export interface DesktopMigrationProgress {
  readonly phase: "preview" | "applying" | "done" | "error";
  readonly detail?: string;
}

export const MIGRATION_FAILURE_STAGES = ["preflight", "apply", "restart"] as const;

/** How an import went. It is kept, because the page that asked for it may have gone when it ends. */
export interface DesktopMigrationResult {
  readonly id: string;
  readonly at: string;
  /** The import committed, and the application is back. */
  readonly ok: boolean;
  /** The data is there, whatever went wrong afterwards. */
  readonly migrationApplied: boolean;
  readonly restartOk: boolean;
  readonly requiresProviderSetup: boolean;
  readonly source?: string;
  readonly sourceKind?: MigrationSourceKind;
  readonly targetReplaced?: boolean;
  /** Where the credential lies that the import has replaced. */
  readonly credentialBackupPath?: string;
  readonly failureCode?: string;
  readonly failureStage?: (typeof MIGRATION_FAILURE_STAGES)[number];
  readonly detail?: string;
}

export type DesktopMigrationRunResult =
  | (DesktopMigrationResult & { readonly report: MigrationReport | null })
  /** Refused before anything was touched. */
  | {
      readonly ok: false;
      readonly aborted?: true;
      readonly report: MigrationReport | null;
      readonly detail: string;
    };

export function parseMigrationSummaryRequest(value: unknown): { readonly source: string } {
  const source = recordOf(value)?.source;
  return { source: typeof source === "string" ? source : "" };
}

export function parseMigrationBrowseRequest(value: unknown): { readonly kind: MigrationSourceKind | null } {
  return { kind: migrationSourceKind(recordOf(value)?.kind) };
}

export interface MigrationRunRequest {
  readonly previewId: unknown;
  /** Existing data may be replaced. */
  readonly overwrite: boolean;
}

export function parseMigrationRunRequest(value: unknown): MigrationRunRequest {
  const { previewId, overwrite } = recordOf(value) ?? {};
  return { previewId, overwrite: Boolean(overwrite) };
}
