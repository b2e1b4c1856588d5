/**
 * Decides without a child process whether the profile is certainly in the state that the recovery engine would call
 * ready. Reads a small, bounded set of files and changes nothing; any doubt means no.
 */
import { accessSync, constants, existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { parse, TomlDate } from "smol-toml";
import { recordOf } from "../../core/record.ts";
import { completedConsolidationBackups } from "./consolidation-backups.ts";
import { configuredDesktopDataDirectory, type PathSystem } from "./data-directory.ts";
import { type FileStatus, MetadataFiles } from "./metadata-files.ts";
import { mayNeedRuntimeTomlParser } from "./toml-compatibility.ts";

const CONFIG_MAX_BYTES = 1024 * 1024;
const METADATA_MAX_BYTES = 128 * 1024;
const SUPPORTED_CONFIG_VERSION = 2n;

/** In the home: the text of `config.toml` from which the engine restores a damaged one. */
export const LAST_CONFIG_FILE = join("state", "config.toml.last");
/** In the user-data directory: the user's refusals that `config.toml` has still to take over. */
export const KEPT_REFUSALS_FILE = "desktop-kept-refusals.json";

/** With one of these the runtime chooses its directories differently. */
const ROOT_ENVIRONMENT_KEYS = [
  "PELLOWMARSH_GATEWAY_STATE_DIR",
  "PELLOWMARSH_GATEWAY_WORKSPACE_DIR",
  "PELLOWMARSH_WORKSPACE_DIR",
];

/** Inside the home's "state" folder, any of these marks the older layout. */
const LEGACY_STATE_ENTRIES = [
  "workspace",
  "skills",
  "skills-taps.json",
  "skills-lock.json",
  "session-archive",
  "router",
  ".env",
  "state",
];

/** Journals of operations that were interrupted, beside the home. */
const HOME_JOURNALS = [
  "profile-replace",
  "import-commit",
  "profile-cleanup",
  "desktop-settings-transaction",
  "workspace-patch",
] as const;
/** Where the engine notes an operation on this home until it is done. */
export function journalPath(home: string, name: (typeof HOME_JOURNALS)[number]): string {
  return join(dirname(home), `.${basename(home)}.${name}.json`);
}
export function hasJournal(home: string): boolean {
  return HOME_JOURNALS.some((name) => existsSync(journalPath(home, name)));
}
const USER_DATA_MARKERS = [
  ".pellowmarsh-profile-consolidation.json",
  ".pellowmarsh-profile-consolidation-deferred",
  "migration-provider-setup.json",
  KEPT_REFUSALS_FILE,
];

export type DesktopStartupMetadataInspection =
  | {
      readonly canSkipMaintenance: true;
      readonly stateDirectory: string;
      readonly workspaceDirectory: string;
    }
  /** The reason is for people who debug; nobody acts on it. */
  | { readonly canSkipMaintenance: false; readonly reason: string };

export interface PreflightOptions {
  readonly status?: (path: string) => FileStatus;
  readonly system?: PathSystem;
}

/** The first check that failed, thrown from wherever it stands. */
class Doubt extends Error {}

function check(isSound: boolean, reason: string): void {
  if (!isSound) throw new Doubt(reason);
}

export function inspectDesktopStartupMetadata(
  userData: string,
  home: string,
  environment: Readonly<NodeJS.ProcessEnv> = process.env,
  options: PreflightOptions = {},
): DesktopStartupMetadataInspection {
  try {
    const files = new MetadataFiles(options.status);
    const system = options.system ?? { platform: process.platform, homeDir: homedir() };
    return inspect(files, resolve(userData), resolve(home), environment, system);
  } catch (error) {
    return {
      canSkipMaintenance: false,
      reason: error instanceof Doubt ? error.message : "metadata_unavailable",
    };
  }
}

function inspect(
  files: MetadataFiles,
  userData: string,
  home: string,
  environment: Readonly<NodeJS.ProcessEnv>,
  system: PathSystem,
): DesktopStartupMetadataInspection {
  check(home === join(userData, "pellowmarsh"), "non_primary_home");
  check(basename(dirname(userData)).toLowerCase() !== "recovery-profiles", "recovery_profile_identity");
  check(isRealDirectory(files, userData), "user_data_shape");
  check(isRealDirectory(files, home), "home_shape");
  check(!ROOT_ENVIRONMENT_KEYS.some((key) => environment[key]), "root_environment");
  const pending = [
    ...HOME_JOURNALS.map((name) => journalPath(home, name)),
    ...USER_DATA_MARKERS.map((name) => join(userData, name)),
  ];
  check(!pending.some((path) => files.status(path)), "pending_or_environment_metadata");

  const dotenv = join(home, ".env");
  if (files.status(dotenv)) {
    const text = files.readText(dotenv, METADATA_MAX_BYTES).toUpperCase();
    check(!ROOT_ENVIRONMENT_KEYS.some((key) => text.includes(key)), "root_dotenv");
  }

  check(
    files.isEmptyOrMissingDirectory(join(userData, "recovery-profiles")) &&
      completedConsolidationBackups(files, userData, home, METADATA_MAX_BYTES),
    "historical_profiles",
  );
  const context = join(userData, "desktop-profile-context.json");
  if (files.status(context)) {
    const value = recordOf(files.readJson(context, METADATA_MAX_BYTES));
    check(
      value?.schema_version === 1 &&
        value.active_profile_kind === "primary" &&
        value.active_recovery_id === null &&
        typeof value.updated_at === "string",
      "historical_profile_selection",
    );
  }
  const layout = recordOf(files.readJson(join(home, "desktop-layout-v2.json"), METADATA_MAX_BYTES));
  check(
    layout?.schema_version === 2 && typeof layout.migratedAt === "string" && Array.isArray(layout.moved),
    "layout_marker",
  );

  const directories = inspectConfiguration(files, home, system);
  const legacy = LEGACY_STATE_ENTRIES.map((name) => join(home, "state", name));
  check(!legacy.some((path) => files.peek(path)), "legacy_layout");
  check(
    ["sessions.db", "scheduler.db"].every((name) =>
      isSoundDatabase(files, join(directories.stateDirectory, name)),
    ),
    "database_shape",
  );
  check(files.isUnchanged(), "metadata_changed");
  return { canSkipMaintenance: true, ...directories };
}

function inspectConfiguration(files: MetadataFiles, home: string, system: PathSystem) {
  const raw = files.readText(join(home, "config.toml"), CONFIG_MAX_BYTES);
  // A power cut can leave the file empty. One that was emptied on purpose holds a blank line at least.
  check(raw !== "" || !files.status(join(home, LAST_CONFIG_FILE))?.size, "config_emptied");
  check(!mayNeedRuntimeTomlParser(raw), "runtime_toml_syntax");
  // A float such as 2.0 must stay apart from the integer 2.
  const config = parse(raw, { integersAsBigInt: true });
  check(!holdsTime(config), "runtime_toml_datetime");
  const version = config.config_version ?? 0n;
  check(
    typeof version === "bigint" && version >= 0n && version <= SUPPORTED_CONFIG_VERSION,
    "config_version",
  );
  const stateDirectory = configuredDesktopDataDirectory(home, config.state_dir, "state", system);
  const workspaceDirectory = configuredDesktopDataDirectory(home, config.workspace_dir, "workspace", system);
  if (stateDirectory === null || workspaceDirectory === null) throw new Doubt("data_root");
  check(
    isUsableDirectory(files, stateDirectory, isNamed(config.state_dir), true) &&
      isUsableDirectory(files, workspaceDirectory, isNamed(config.workspace_dir), false),
    "data_root_shape",
  );
  return { stateDirectory, workspaceDirectory };
}

function isRealDirectory(files: MetadataFiles, path: string): boolean {
  const status = files.status(path);
  if (!status) throw new Error("A directory of the profile is missing.");
  return status.isDirectory();
}

function holdsTime(value: unknown): boolean {
  if (value instanceof TomlDate) return true;
  return typeof value === "object" && value !== null && Object.values(value).some(holdsTime);
}

function isNamed(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "";
}

/** Only a directory that the user named may be a link. A denied access is an error. */
function isUsableDirectory(
  files: MetadataFiles,
  path: string,
  isExplicit: boolean,
  isWritable: boolean,
): boolean {
  const status = files.peek(path);
  if (!status) throw new Error("A data directory of the profile is missing.");
  if (!status.isDirectory() && !(isExplicit && statSync(path).isDirectory())) return false;
  accessSync(path, constants.R_OK | constants.X_OK | (isWritable ? constants.W_OK : 0));
  return true;
}

/** Judged by its status alone: a plain file, and no side file without it. */
function isSoundDatabase(files: MetadataFiles, path: string): boolean {
  const isPlain = (status: FileStatus | null) => !status || (status.isFile() && status.nlink === 1n);
  const main = files.peek(path);
  const sides = ["-wal", "-shm", "-journal"].map((suffix) => files.peek(path + suffix));
  return isPlain(main) && sides.every((side) => isPlain(side) && (main !== null || side === null));
}
