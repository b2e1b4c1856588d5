/** Lists what a clean-up would delete: fixed places inside the user-data folder, whatever a page has asked for. */
import { createHash } from "node:crypto";
import { lstatSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { join, relative, resolve, sep } from "node:path";
import { exists } from "../../common/files.ts";
import { Profile } from "../profile.ts";
import { openJournals } from "./journal.ts";
import { readRevision } from "./revision.ts";

export const CLEANUP_MODES = [
  "reset-current-settings",
  "delete-current-profile",
  "delete-all-user-data",
] as const;
export type CleanupMode = (typeof CLEANUP_MODES)[number];

interface CleanupItem {
  readonly kind: string;
  readonly path: string;
  readonly exists: boolean;
  readonly identity: string | null;
}

/** The one document that both clean-up commands answer with. */
export interface CleanupReport {
  readonly schema_version: 1;
  readonly outcome: "ready" | "blocked" | "complete" | "partial";
  readonly stable_code: string;
  readonly mode: CleanupMode;
  readonly items: readonly CleanupItem[];
  readonly transaction_id: string;
  readonly revision: number;
  readonly scope_fingerprint: string;
}

/** In the order in which they go: keys first. */
function places({ config, credential, home, lastConfig, userData }: Profile, mode: CleanupMode) {
  const setup = { kind: "provider-setup", path: join(userData, "migration-provider-setup.json") };
  switch (mode) {
    case "reset-current-settings":
      return [
        { kind: "credential", path: credential },
        setup,
        // Else the next repair would bring the old settings back.
        { kind: "last-config", path: lastConfig },
        { kind: "config", path: config },
      ];
    case "delete-current-profile":
      return [
        { kind: "credential", path: credential },
        setup,
        { kind: "profile", path: home },
        { kind: "logs", path: join(userData, "logs") },
      ];
    case "delete-all-user-data":
      return [{ kind: "user-data", path: userData }];
  }
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
}

function identityOf(path: string): string | null {
  const status = lstatSync(path, { throwIfNoEntry: false });
  return status ? `${status.dev}:${status.ino}` : null;
}

/** Why nothing may be deleted now. */
function obstacle(profile: Profile, mode: CleanupMode): string | null {
  const { home, userData } = profile;
  if (mode !== "reset-current-settings") {
    // Only the link would go, and the data that it leads to would stay.
    if (isLink(userData) || isLink(home)) return "profile_linked";
    const root = exists(userData) ? realpathSync(userData) : userData;
    const way = relative(root, realpathSync(homedir()));
    if (way.split(sep)[0] !== "..") return "user_data_holds_home";
  }
  if (mode === "delete-all-user-data") return null;
  const other = openJournals(profile).find(({ kind, isRunning }) => isRunning || kind !== "profile-cleanup");
  return other ? "profile_transaction_incomplete" : null;
}

export function listCleanup(userData: string, mode: CleanupMode): CleanupReport {
  const profile = new Profile(join(resolve(userData), "pellowmarsh"));
  const items = places(profile, mode).map((place) => ({
    ...place,
    exists: exists(place.path),
    identity: identityOf(place.path),
  }));
  const blocked = obstacle(profile, mode);
  const digest = (value: unknown) => createHash("sha256").update(JSON.stringify(value)).digest("hex");
  return {
    schema_version: 1,
    outcome: blocked ? "blocked" : "ready",
    stable_code: blocked ?? "cleanup_ready",
    mode,
    items,
    transaction_id: `cleanup-${digest([mode, items]).slice(0, 16)}`,
    revision: readRevision(profile),
    // It covers only the names, so that it stays the same when a gateway still writes until it ends.
    scope_fingerprint: digest([mode, ...items.map(({ kind, path }) => [kind, path])]),
  };
}
