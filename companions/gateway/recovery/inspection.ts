/** Looks at a profile's files, writes nothing, and reports the first finding that applies. */
import { readdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { exists, isDirectory, isMissing, readOptional } from "../../common/files.ts";
import { type ConfigTable, configuredDirectory, parseConfig } from "../configuration.ts";
import type { Profile } from "../profile.ts";
import { type Journal, openJournals } from "./journal.ts";
import { MANUAL_ACTIONS, type RecoveryAnswer, type WorkspaceCandidate } from "./protocol.ts";
import { readRevision } from "./revision.ts";

/** The highest `config_version` that this runtime understands. */
const SUPPORTED_CONFIG_VERSION = 2;

type Finding = Pick<RecoveryAnswer, "outcome" | "stable_code" | "allowed_actions" | "detail">;

/**
 * Without further arguments the list of allowed actions is empty, not missing.
 */
function finding(
  outcome: RecoveryAnswer["outcome"],
  stable_code: string,
  ...allowed_actions: readonly string[]
): Finding {
  return { outcome, stable_code, allowed_actions };
}

/**
 * A running operation is reported before its kind is looked at, since no command may end it. The
 * other codes must stay the same as the `resolves` texts of the commands, or the offered command
 * would be refused.
 */
function journalFinding({ kind, isRunning }: Journal): Finding {
  if (isRunning) return finding("recovery_required", "profile_operation_running", ...MANUAL_ACTIONS);
  if (kind === "desktop-settings-transaction") {
    return finding("attention", "settings_transaction_incomplete", "recover-settings");
  }
  if (kind === "profile-cleanup") {
    return finding("attention", "cleanup_transaction_incomplete", "abandon-cleanup");
  }
  return finding("attention", "profile_transaction_incomplete", "recover-transaction");
}

/**
 * A missing home and an empty one count the same. This matters because a command makes the home's
 * folder before it is admitted. Other errors, such as a folder that may not be read, are passed
 * on.
 */
function isFresh(profile: Profile): boolean {
  try {
    return readdirSync(profile.home).length === 0;
  } catch (error) {
    if (isMissing(error)) return true;
    throw error;
  }
}

/**
 * The configuration; null when the file is there but can't be understood. An empty file counts as damaged by a power cut when
 * there is a copy to restore: a user who empties it on purpose leaves at least a blank line.
 */
export function readConfig(profile: Profile): ConfigTable | null {
  // A folder in the file's place can't be read as text, so it counts as damaged.
  if (isDirectory(profile.config)) return null;
  const text = readOptional(profile.config)?.toString("utf8");
  // A missing file gives undefined, not an empty text, so it is parsed as an empty configuration
  // even when there is a copy.
  return text === "" && lastGoodConfig(profile) ? null : parseConfig(text ?? "");
}

/** The text that a damaged configuration is restored from; null when there is none. */
export function lastGoodConfig(profile: Profile): string | null {
  const text = readOptional(profile.lastConfig)?.toString("utf8");
  // An empty copy or one that can't be parsed is no help, so it counts as none.
  return text && parseConfig(text) ? text : null;
}

interface Locations {
  readonly workspace: string;
  readonly candidates: readonly WorkspaceCandidate[];
  readonly isConfigured: boolean;
  readonly isLegacy: boolean;
}

function locate(profile: Profile, config: ConfigTable): Locations {
  const candidate = (kind: WorkspaceCandidate["kind"], path: string, configured: boolean) => ({
    kind,
    path,
    exists: exists(path),
    valid: isDirectory(path),
    configured,
  });
  const state = configuredDirectory(config, "state_dir", profile.home, homedir());
  const chosen = configuredDirectory(config, "workspace_dir", profile.home, homedir());
  const legacy = join(profile.state, "workspace");
  // A configured workspace goes first, then the legacy folder if it is there, then the canonical
  // one.
  const isLegacy = !chosen && isDirectory(legacy);
  const workspace = chosen ?? (isLegacy ? legacy : profile.workspace);
  // A workspace_dir that names the canonical folder changes nothing, so it doesn't count as
  // configured.
  const isConfigured = workspace !== profile.workspace && !isLegacy;
  const candidates = [
    candidate("state", state ?? profile.state, state !== null),
    candidate("canonical", profile.workspace, chosen === profile.workspace),
  ];
  if (exists(legacy)) candidates.push(candidate("legacy", legacy, chosen === legacy));
  // A configured legacy folder is left out here, or it could be listed twice.
  if (isConfigured && chosen !== legacy) candidates.push(candidate("external", workspace, true));
  return { workspace, candidates, isConfigured, isLegacy };
}

/**
 * The order decides, since only the first match is reported. A damaged configuration comes first
 * because the later checks depend on its content.
 */
function profileFinding(profile: Profile, config: ConfigTable | null, locations: Locations): Finding {
  if (!config) return finding("attention", "config_damaged", "recover-config");
  const version = config.config_version;
  // Version 3 is stopped here; 2, a missing version or one that isn't a number goes on.
  if (typeof version === "number" && version > SUPPORTED_CONFIG_VERSION) {
    return {
      ...finding("recovery_required", "config_newer", ...MANUAL_ACTIONS),
      detail: "A newer version of Pellowmarsh has written config.toml. Open the profile with that version.",
    };
  }
  if (isFresh(profile)) return finding("ready", "fresh_profile");
  if (locations.isLegacy) return finding("attention", "legacy_workspace_pinned", "choose-workspace");
  // The profile is usable without the marker; its absence only adds an action to the answer.
  if (!exists(profile.layoutMarker)) return finding("ready", "canonical_workspace", "finalize-layout");
  return finding("ready", locations.isConfigured ? "configured_workspace" : "canonical_workspace");
}

export function inspect(profile: Profile): RecoveryAnswer {
  // Only the first open journal is reported, and it hides findings about the profile itself.
  const [journal] = openJournals(profile);
  const config = readConfig(profile);
  // A damaged configuration is treated as an empty one here, so the candidates are still listed,
  // while the effective workspace is answered as null.
  const locations = locate(profile, config ?? {});
  const found = journal ? journalFinding(journal) : profileFinding(profile, config, locations);
  // Without an open journal this is the transaction id that a bound command has to name. A fresh
  // profile has null, which matches a caller that names none.
  const profileId = isFresh(profile) ? null : `profile-${profile.fingerprint.slice(0, 16)}`;
  return {
    schema_version: 1,
    ...found,
    primary_home: profile.home,
    effective_workspace: config && !isFresh(profile) ? locations.workspace : null,
    candidates: locations.candidates,
    transaction_id: journal?.transactionId ?? profileId,
    revision: readRevision(profile),
  };
}
