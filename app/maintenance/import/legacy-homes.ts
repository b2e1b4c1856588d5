import { lstatSync, type Stats } from "node:fs";
import { join, resolve } from "node:path";
import { containsPath } from "../../core/contains-path.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { directoryEntries } from "../../profile/recovery/metadata-files.ts";
import { comparablePath } from "../../profile/recovery/resolved-paths.ts";
import type { LegacyImportCandidate, MigrationSourceKind } from "./import-pages.ts";

const LEGACY_METADATA_MAX_CANDIDATES = 12;
const LEGACY_METADATA_MAX_DIRECTORY_ENTRIES = 256;

export interface LegacyHomesDeps {
  readonly platform: NodeJS.Platform;
  readonly environment: Readonly<NodeJS.ProcessEnv>;
  readonly homeDir: string;
  readonly temporaryDir: string;
  readonly profiles: Pick<DesktopProfiles, "home" | "userDataDir">;
}

/**
 * Finds older installations on this computer, and remembers those that the user has picked. Only their outsides are
 * looked at, and no link is followed.
 */
export class LegacyHomes {
  readonly #deps: LegacyHomesDeps;
  /** The kinds of the picked installations, by absolute path, in the order in which they were first picked. */
  readonly #picked = new Map<string, MigrationSourceKind>();

  constructor(deps: LegacyHomesDeps) {
    this.#deps = deps;
  }

  /** Holds for the rest of the run. */
  pick(kind: MigrationSourceKind, path: string): void {
    this.#picked.set(resolve(path), kind);
  }

  /**
   * Whether the folder is a home that can be imported. The profile's own can't, nor a folder that holds the profile, and would be
   * copied into itself, nor one inside it, which would move away with it. Backups lie beside the profile and can be imported.
   */
  isImportable(path: string): boolean {
    if (!looksLikePellowmarshHome(path)) return false;
    const { platform, profiles } = this.#deps;
    const source = comparablePath(path, platform);
    const holdsProfile = containsPath(source, comparablePath(profiles.userDataDir, platform));
    return !holdsProfile && !containsPath(comparablePath(profiles.home, platform), source);
  }

  /** The user's picks come first, also with their kind: the same home may be found by itself, too. */
  detectLegacyImportCandidates(): LegacyImportCandidate[] {
    const found: (readonly [MigrationSourceKind, string])[] = [
      ...[...this.#picked].map(([path, kind]) => [kind, path] as const),
      ["cli-home", join(this.#deps.homeDir, ".pellowmarsh")],
      ...this.#windowsPortableFolders().map((path) => ["windows-portable", path] as const),
    ];
    const known = new Set<string>();
    const candidates = found.flatMap(([kind, path]) => {
      const identity = this.#identityOf(path);
      if (identity === null || known.has(identity) || !this.isImportable(path)) return [];
      known.add(identity);
      return [legacyImportCandidate(kind, path)];
    });
    const rank = ({ path }: LegacyImportCandidate) => (this.#picked.has(resolve(path)) ? 0 : 1);
    return candidates
      .sort((a, b) => rank(a) - rank(b) || a.kind.localeCompare(b.kind) || a.path.localeCompare(b.path))
      .slice(0, LEGACY_METADATA_MAX_CANDIDATES);
  }

  #windowsPortableFolders(): string[] {
    const { environment, platform, temporaryDir } = this.#deps;
    if (platform !== "win32") return [];
    const parents = [environment.LOCALAPPDATA, environment.TEMP || temporaryDir];
    return parents.flatMap((parent) => (parent ? firstEntries(join(parent, "Pellowmarsh", "portable")) : []));
  }

  /** Null for whatever is no real directory. */
  #identityOf(path: string): string | null {
    const status = statusOf(path);
    return status?.isDirectory() ? legacyCandidateIdentity(path, status, this.#deps.platform) : null;
  }
}

function statusOf(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
}

/** Only so many: a crowded folder must not keep the user waiting. */
function firstEntries(directory: string): string[] {
  const names: string[] = [];
  if (!statusOf(directory)?.isDirectory()) return names;
  try {
    for (const name of directoryEntries(directory)) {
      if (names.push(join(directory, name)) === LEGACY_METADATA_MAX_DIRECTORY_ENTRIES) break;
    }
  } catch {
    // It cannot be read, or has just gone.
  }
  return names;
}

function legacyCandidateIdentity(
  path: string,
  { dev, ino }: Pick<Stats, "dev" | "ino">,
  platform?: NodeJS.Platform,
): string {
  const isTelling = Number.isSafeInteger(dev) && Number.isSafeInteger(ino) && (dev !== 0 || ino !== 0);
  return isTelling ? `stat:${dev}:${ino}` : `path:${comparablePath(path, platform)}`;
}

/** One of the three things that every home has is enough. */
export function looksLikePellowmarshHome(path: string): boolean {
  return (
    statusOf(path)?.isDirectory() === true &&
    (statusOf(join(path, "config.toml"))?.isFile() === true ||
      ["state", "workspace"].some((name) => statusOf(join(path, name))?.isDirectory() === true))
  );
}

/** What can be said of a home before the runtime has looked into it. */
export function legacyImportCandidate(kind: MigrationSourceKind, path: string): LegacyImportCandidate {
  const status = statusOf(path);
  return {
    kind,
    path,
    version: null,
    estimated_activity_at: status?.isDirectory() ? status.mtime.toISOString() : null,
    session_count: null,
    size_bytes: null,
    previously_imported: false,
  };
}
