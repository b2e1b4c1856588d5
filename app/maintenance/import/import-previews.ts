import { randomUUID } from "node:crypto";
import type { Clock } from "../../core/clock.ts";
import type { Platform } from "../../platform/platform.ts";
import type { AppWindow } from "../../platform/windows.ts";
import { resolvedPathsEqual } from "../../profile/recovery/resolved-paths.ts";
import {
  type CandidateMetadataDeps,
  enrichLegacyImportCandidates,
  inspectLegacyImportCandidate,
} from "./candidate-metadata.ts";
import type {
  DesktopMigrationBrowseResult,
  DesktopMigrationProgress,
  DesktopMigrationSummary,
  LegacyImportCandidate,
  MigrationReport,
  MigrationSourceKind,
} from "./import-pages.ts";
import { type LegacyHomes, legacyImportCandidate } from "./legacy-homes.ts";
import { runMigrateCli } from "./migrate-runner.ts";
import {
  migrationReportErrors,
  normalizeOwnedDesktopTargetGatewayPreview,
  readMigrationReport,
} from "./migration-report.ts";

const DESKTOP_MIGRATION_PREVIEW_TTL_MS = 10 * 60_000;

export interface DesktopMigrationPreview {
  readonly id: string;
  readonly candidate: LegacyImportCandidate;
  readonly report: MigrationReport;
  readonly createdAt: number;
}

export interface ImportPreviewsDeps extends CandidateMetadataDeps {
  readonly clock: Clock;
  readonly platform: Pick<Platform, "dialogs">;
  readonly homes: LegacyHomes;
  currentMainWindow(): AppWindow | null;
  hasLiveGatewayChild(): boolean;
  publishDesktopMigrationProgress(progress: DesktopMigrationProgress): void;
}

/**
 * Lists what can be imported and shows what an import would do. Only the last preview, and only for ten minutes, can be turned
 * into an import: a page can't name the source of an import by itself.
 */
export class ImportPreviews {
  readonly #deps: ImportPreviewsDeps;
  #latest: DesktopMigrationPreview | null = null;

  constructor(deps: ImportPreviewsDeps) {
    this.#deps = deps;
  }

  /** The preview that a page has seen; null when it is gone or too old. */
  find(previewId: unknown): DesktopMigrationPreview | null {
    const preview = this.#latest;
    const isCurrent =
      preview?.id === previewId &&
      this.#deps.clock.wall() - (preview?.createdAt ?? 0) <= DESKTOP_MIGRATION_PREVIEW_TTL_MS;
    return isCurrent ? preview : null;
  }

  forget(): void {
    this.#latest = null;
  }

  /** The gateway goes on meanwhile: nothing is changed. */
  async migrationSummary({ source }: { readonly source: string }): Promise<DesktopMigrationSummary> {
    const { homes, publishDesktopMigrationProgress } = this.#deps;
    this.forget();
    const candidates = await enrichLegacyImportCandidates(this.#deps, homes.detectLegacyImportCandidates());
    const candidate = source ? candidates.find(({ path }) => resolvedPathsEqual(path, source)) : undefined;
    if (!candidate) return { ok: true, candidates, candidate: null, report: null, requiresSelection: true };
    publishDesktopMigrationProgress({ phase: "preview" });
    const report = await this.#preview(candidate);
    if (typeof report === "string") {
      publishDesktopMigrationProgress({ phase: "error", detail: report });
      return { ok: false, candidates, candidate, report: null, raw: report };
    }
    const ok = migrationReportErrors(report).length === 0;
    const preview = {
      id: randomUUID(),
      candidate: { ...candidate, session_count: sessionCount(report) },
      report,
      createdAt: this.#deps.clock.wall(),
    };
    this.#latest = preview;
    publishDesktopMigrationProgress({ phase: ok ? "done" : "error" });
    return { ok, candidates, candidate: preview.candidate, report, previewId: preview.id };
  }

  async migrationBrowseSource({
    kind,
  }: {
    readonly kind: MigrationSourceKind | null;
  }): Promise<DesktopMigrationBrowseResult> {
    const { homes, platform } = this.#deps;
    if (!kind) return { ok: false, error: "Choose the Pellowmarsh profile type first." };
    const paths = await platform.dialogs.choosePaths(this.#deps.currentMainWindow(), {
      title: "Choose a Pellowmarsh profile",
      kind: "folder",
    });
    const [path] = paths;
    if (paths.length !== 1 || path === undefined) return { ok: false, aborted: true };
    if (!path || !homes.isImportable(path)) {
      return { ok: false, error: "Choose a plain Pellowmarsh profile directory." };
    }
    const candidate = await inspectLegacyImportCandidate(this.#deps, legacyImportCandidate(kind, path));
    homes.pick(kind, path);
    return { ok: true, candidate };
  }

  /** What an import would do, or why that cannot be told. */
  async #preview({ kind, path }: LegacyImportCandidate): Promise<MigrationReport | string> {
    const { engine, profiles } = this.#deps;
    const target = profiles.active;
    const words = ["pellowmarsh", "--source", path, "--kind", kind, "--json"] as const;
    // A dry run that finds an obstacle ends badly and still reports all of it.
    const { stdout } = await runMigrateCli(engine, target, words);
    const expected = { source: path, sourceKind: kind, target: target.home, apply: false };
    const { refusal, report } = readMigrationReport(stdout, expected);
    if (!report) return refusal ?? "migration report root is not an object";
    return this.#deps.hasLiveGatewayChild()
      ? normalizeOwnedDesktopTargetGatewayPreview(report, target.home)
      : report;
  }
}

function sessionCount({ preflight: { session_count } }: MigrationReport): number | null {
  return typeof session_count === "number" && Number.isSafeInteger(session_count) && session_count >= 0
    ? session_count
    : null;
}
