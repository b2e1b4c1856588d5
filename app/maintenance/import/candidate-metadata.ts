import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";
import { parseJson } from "../../profile/parse-json.ts";
import type { Engine } from "../../profile/recovery/engine.ts";
import { resolvedPathsEqual } from "../../profile/recovery/resolved-paths.ts";
import type { LegacyImportCandidate } from "./import-pages.ts";
import { runMigrateCli } from "./migrate-runner.ts";

const LEGACY_METADATA_TIMEOUT_MS = 5_000;
const LEGACY_METADATA_WORKERS = 3;
const VERSION_LENGTH = 80;

export interface CandidateMetadataDeps {
  readonly engine: Pick<Engine, "start">;
  readonly profiles: Pick<DesktopProfiles, "active">;
}

/** Has the runtime look into each home, a few at a time. */
export async function enrichLegacyImportCandidates(
  deps: CandidateMetadataDeps,
  candidates: readonly LegacyImportCandidate[],
): Promise<LegacyImportCandidate[]> {
  const enriched = [...candidates];
  const waiting = candidates.entries();
  const work = async () => {
    for (const [index, candidate] of waiting) {
      enriched[index] = await inspectLegacyImportCandidate(deps, candidate);
    }
  };
  await Promise.all(Array.from({ length: LEGACY_METADATA_WORKERS }, work));
  return enriched;
}

/** What the runtime knows of a home. Whatever goes wrong leaves the candidate as it was found. */
export async function inspectLegacyImportCandidate(
  { engine, profiles }: CandidateMetadataDeps,
  candidate: LegacyImportCandidate,
): Promise<LegacyImportCandidate> {
  const { kind, path } = candidate;
  try {
    const { ok, stdout } = await runMigrateCli(
      engine,
      profiles.active,
      ["pellowmarsh", "--source", path, "--kind", kind, "--inspect-candidate", "--json"],
      LEGACY_METADATA_TIMEOUT_MS,
    );
    return (ok && normalizedLegacyCandidateMetadata(parseJson(stdout), candidate)) || candidate;
  } catch {
    return candidate;
  }
}

/** Null unless the document speaks of this candidate and leaves nothing out. */
function normalizedLegacyCandidateMetadata(
  value: unknown,
  { kind, path }: LegacyImportCandidate,
): LegacyImportCandidate | null {
  const found = recordOf(recordOf(value)?.candidate);
  if (found?.kind !== kind || typeof found.path !== "string" || !resolvedPathsEqual(found.path, path)) {
    return null;
  }
  const { estimated_activity_at, previously_imported, session_count, size_bytes, version } = found;
  const isTextOrNull = (text: unknown): text is string | null => text === null || typeof text === "string";
  const isCountOrNull = (count: unknown): count is number | null =>
    count === null || (typeof count === "number" && Number.isSafeInteger(count) && count >= 0);
  if (
    !isTextOrNull(version) ||
    !isTextOrNull(estimated_activity_at) ||
    !isCountOrNull(session_count) ||
    !isCountOrNull(size_bytes) ||
    typeof previously_imported !== "boolean"
  ) {
    return null;
  }
  return {
    kind,
    path,
    version: version?.slice(0, VERSION_LENGTH) ?? null,
    estimated_activity_at,
    session_count,
    size_bytes,
    previously_imported,
  };
}
