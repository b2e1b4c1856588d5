/** The repairs of a profile that an inspection offers. Each runs under the profile's lock, and removes its cause. */
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve, sep } from "node:path";
import {
  exists,
  flushDirectory,
  isDirectory,
  makePrivateDirectory,
  readOptional,
  replaceFile,
} from "../../common/files.ts";
import { record } from "../../common/http.ts";
import { parseConfig } from "../configuration.ts";
import { listHome } from "../migrate/source-home.ts";
import type { JournalKind, Profile } from "../profile.ts";
import { editToml } from "../toml-edit.ts";
import { removeLeftovers } from "./deletion.ts";
import { lastGoodConfig, readConfig } from "./inspection.ts";
import { openJournals, putJournalAside, removeJournal } from "./journal.ts";
import { Refusal } from "./protocol.ts";
import { raiseRevision } from "./revision.ts";

/** The configuration for a profile that has no good text left: no model service, and nothing that would choose one. */
const DEFAULT_CONFIG = `[llm]
provider = ""
model = ""
api_key = ""
api_key_env = ""
base_url = ""

[tervane_router]
enabled = false

[llm_ensemble]
enabled = false

[control_ui]
enabled = true
base_path = "/control"
`;

/** Writes what is missing of the profile's layout; answers whether anything was. */
export function completeLayout(profile: Profile): boolean {
  const config = parseConfig(readOptional(profile.config)?.toString("utf8") ?? "");
  const folders = config?.workspace_dir ? [profile.state] : [profile.state, profile.workspace];
  const missing = folders.filter((path) => !exists(path));
  for (const path of missing) makePrivateDirectory(path);
  if (exists(profile.layoutMarker)) return missing.length > 0;
  const marker = { schema_version: 2, migratedAt: new Date().toISOString(), moved: [] };
  replaceFile(profile.layoutMarker, `${JSON.stringify(marker, null, 2)}\n`);
  return true;
}

/** Gives a new profile its first configuration. The configuration comes last: without it, the next start begins anew. */
export function initializeProfile(profile: Profile, input: string): boolean {
  let config: unknown;
  try {
    config = record(JSON.parse(input))?.config;
  } catch {
    // Refused below, like any other input without a text.
  }
  if (typeof config !== "string" || !parseConfig(config)) throw new Refusal("settings_invalid");
  if (exists(profile.config)) return false;
  removeLeftovers(profile.userData);
  completeLayout(profile);
  raiseRevision(profile);
  replaceFile(profile.lastConfig, config);
  replaceFile(profile.config, config);
  return true;
}

/** Puts the last good text, else the defaults, in the place of a damaged one, which stays beside it. */
export function restoreConfig(profile: Profile): void {
  if (exists(profile.config) && readConfig(profile)) return;
  const damaged = isDirectory(profile.config) ? null : readOptional(profile.config);
  const stamp = new Date().toISOString().replace(/[:.]/g, "-");
  const aside = `${profile.config}.damaged-${stamp}`;
  if (damaged) replaceFile(aside, damaged);
  else if (exists(profile.config)) renameSync(profile.config, aside);
  replaceFile(profile.config, lastGoodConfig(profile) ?? DEFAULT_CONFIG);
  raiseRevision(profile);
}

export function chooseWorkspace(profile: Profile, workspace: string): void {
  if (!isAbsolute(workspace) || !existsSync(workspace) || !statSync(workspace).isDirectory()) {
    throw new Refusal("workspace_invalid");
  }
  const config = readOptional(profile.config)?.toString("utf8") ?? "";
  let edited: string;
  try {
    edited = editToml(config, [{ table: "", key: "workspace_dir", value: resolve(workspace) }]);
  } catch {
    throw new Refusal("config_not_editable");
  }
  replaceFile(profile.config, edited);
  raiseRevision(profile);
}

/** Retires the journal of an interrupted clean-up, and deletes nothing else. */
export function abandonCleanup(profile: Profile): void {
  if (!exists(profile.journal("profile-cleanup"))) return;
  removeJournal(profile, "profile-cleanup");
  raiseRevision(profile);
}

const REPLACEMENTS: readonly JournalKind[] = ["profile-replace", "import-commit", "workspace-patch"];

interface Move {
  readonly from: string;
  readonly to: string;
}

/** The journal's moves, in order. Each leads from one place in the user-data directory to another. Null for a damaged one. */
function parseMoves(profile: Profile, moves: unknown): Move[] | null {
  if (!Array.isArray(moves)) return null;
  const isInside = (path: unknown): path is string =>
    typeof path === "string" && path === resolve(path) && path.startsWith(profile.userData + sep);
  const parsed = moves.flatMap((move) => {
    const { from, to } = record(move) ?? {};
    return isInside(from) && isInside(to) ? [{ from, to }] : [];
  });
  return parsed.length === moves.length ? parsed : null;
}

/** If a replacement has moved the home away and brought no new one, the home that was moved away last comes back. */
function bringHomeBack(profile: Profile): void {
  const holdsFiles =
    isDirectory(profile.home) && listHome(profile.home).some(({ status }) => status.isFile());
  const backups = join(profile.userData, "backups", "profile-import");
  if (holdsFiles || !isDirectory(backups)) return;
  const [newest] = readdirSync(backups)
    .map((name) => join(backups, name, basename(profile.home)))
    .filter(isFilledDirectory)
    .sort((a, b) => statSync(dirname(b)).mtimeMs - statSync(dirname(a)).mtimeMs);
  if (!newest) return;
  clearPlace(profile, profile.home);
  renameSync(newest, profile.home);
  flushDirectory(profile.userData);
}

export function isFilledDirectory(path: string): boolean {
  return isDirectory(path) && readdirSync(path).length > 0;
}

/**
 * Another program may have made a folder here before the right one has arrived. It must not pass for that, and goes into the
 * backups.
 */
function clearPlace(profile: Profile, path: string): void {
  if (!isFilledDirectory(path)) return;
  const backups = join(profile.userData, "backups");
  makePrivateDirectory(backups);
  renameSync(path, join(backups, `interim-${randomUUID()}`));
}

/** A move was made before when its origin is gone. If a later move fills that place again, its target holds something then. */
function wasMade({ from, to }: Move, later: readonly Move[]): boolean {
  const isRefilled = later.some((move) => move.to === from);
  return !exists(from) || (isRefilled && isFilledDirectory(to));
}

/** The new home has the account too. In the backup of the old one, its tokens would outlive a sign-out. */
function removeReplacedAccount(profile: Profile, moves: readonly Move[]): void {
  for (const { from, to } of moves) {
    if (from === profile.home) rmSync(join(to, basename(profile.account)), { recursive: true, force: true });
  }
}

/** Ends a replacement whose journal is damaged, so that nobody knows its moves. */
function abandonReplacement(profile: Profile, kind: JournalKind): void {
  bringHomeBack(profile);
  putJournalAside(profile, kind);
  // An empty home stays empty, and so counts as new: the revision would be a file in it.
  if (isFilledDirectory(profile.home)) raiseRevision(profile);
}

/** Goes on with an interrupted replacement. */
export async function finishReplacement(
  profile: Profile,
  step: (name: "between-moves") => Promise<unknown>,
): Promise<void> {
  for (const { kind, notes } of openJournals(profile)) {
    if (!REPLACEMENTS.includes(kind)) continue;
    const moves = parseMoves(profile, notes.moves);
    if (!moves) {
      abandonReplacement(profile, kind);
      continue;
    }
    for (const [index, move] of moves.entries()) {
      if (wasMade(move, moves.slice(index + 1))) continue;
      clearPlace(profile, move.to);
      renameSync(move.from, move.to);
      flushDirectory(dirname(move.to));
      await step("between-moves");
    }
    if (kind === "profile-replace") removeReplacedAccount(profile, moves);
    removeJournal(profile, kind);
    raiseRevision(profile);
  }
}
