/**
 * Takes over an older home: a whole copy of it replaces the profile, whose old home becomes a backup. The journal is the commit.
 * Before it is written, nothing has changed. While it is there, any later command can finish the import. The receipt comes last.
 */
import { randomUUID } from "node:crypto";
import { cpSync, readdirSync, rmSync, statfsSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join, relative, sep } from "node:path";
import {
  isDirectory,
  makePrivateDirectory,
  rawPath,
  readOptional,
  writeFlushed,
} from "../../common/files.ts";
import { configuredDirectory, parseConfig } from "../configuration.ts";
import { Profile } from "../profile.ts";
import { ProfileLock } from "../profile-lock.ts";
import { openJournals, removeJournal, writeJournal } from "../recovery/journal.ts";
import { finishReplacement, isFilledDirectory } from "../recovery/repairs.ts";
import { raiseRevision, readRevision } from "../recovery/revision.ts";
import { editToml } from "../toml-edit.ts";
import { copyHome } from "./copy-home.ts";
import { RECEIPT, receiptRoot } from "./receipts.ts";
import { countSessions, isCopied, listHome, providerConnection, sizeOf } from "./source-home.ts";

export interface ImportRequest {
  readonly source: Profile;
  readonly kind: string;
  readonly target: Profile;
  readonly isApplied: boolean;
  readonly mayReplace: boolean;
}

interface Preflight {
  readonly source_gateway_running: boolean;
  readonly target_gateway_running: boolean;
  readonly schema_ahead: boolean;
  readonly disk_required_bytes: number;
  readonly disk_free_bytes: number;
  readonly session_count: number;
}

interface ReportItem {
  readonly kind: string;
  readonly status: "migrated" | "planned" | "skipped" | "error";
  readonly reason: string;
  readonly source: string | null;
  readonly destination: string | null;
  readonly details: Readonly<Record<string, unknown>>;
}

/** A named point within the import, where a test may end the process. */
type ImportStep = (name: "before-commit" | "after-journal" | "between-moves") => Promise<unknown>;

const STAGING = ".pellowmarsh.import-";
const SUPPORTED_CONFIG_VERSION = 2;
function obstacle(kind: string, reason: string, more: Partial<ReportItem> = {}): ReportItem {
  return { kind, status: "error", reason, source: null, destination: null, details: {}, ...more };
}

/** Removes the copies of imports that were killed before they committed. Only for the holder of the profile's lock. */
export function forgetAbandonedImports(profile: Profile): void {
  if (openJournals(profile).length > 0 || !isDirectory(profile.userData)) return;
  for (const name of readdirSync(profile.userData)) {
    if (name.startsWith(STAGING)) rmSync(join(profile.userData, name), { recursive: true, force: true });
  }
}

/** Tells what an import would do, or does it. Whatever stands in its way is an item of the report. */
export async function importHome(request: ImportRequest, step: ImportStep) {
  const { isApplied, source, target } = request;
  makePrivateDirectory(target.userData);
  // The lock is named after the home's real path, which is known only once the home exists.
  if (isApplied) makePrivateDirectory(target.home);
  const locks: ProfileLock[] = [];
  const isInUse = async ({ fingerprint }: Profile) => {
    if (!isApplied) return ProfileLock.isHeld(fingerprint);
    const lock = await ProfileLock.take(fingerprint, 5_000);
    if (lock) locks.push(lock);
    return !lock;
  };
  try {
    const inUse = { source: await isInUse(source), target: await isInUse(target) };
    const report = describe(request, inUse);
    if (!isApplied || report.items.some(({ status }) => status === "error")) return report;
    try {
      await replace(request, report, step);
      return report;
    } catch (error) {
      return { ...report, items: [failureOf(error)] };
    }
  } finally {
    await Promise.all(locks.map((lock) => lock.release()));
  }
}

const codeOf = (stable_code: string) => ({ details: { stable_code } });

class SourceChanged extends Error {}

function failureOf(error: unknown): ReportItem {
  if (error instanceof SourceChanged) {
    const reason = "the old installation changed while it was copied; close it and try again";
    return obstacle("source", reason, codeOf("source_snapshot_changed"));
  }
  const { code } = error as NodeJS.ErrnoException;
  if (code === "EACCES" || code === "EPERM") {
    const reason = "some files of the old installation can't be read";
    return obstacle("source", reason, codeOf("source_snapshot_unreadable"));
  }
  return obstacle("data", code === "ENOSPC" ? "the disk is full" : "the data could not be copied");
}

function describe(request: ImportRequest, inUse: { readonly source: boolean; readonly target: boolean }) {
  const { isApplied, kind, source, target } = request;
  const { bavail, bsize } = statfsSync(target.userData);
  const entries = listHome(source.home);
  const preflight: Preflight = {
    source_gateway_running: inUse.source,
    target_gateway_running: inUse.target,
    schema_ahead: configVersion(source) > SUPPORTED_CONFIG_VERSION,
    disk_required_bytes: sizeOf(entries),
    disk_free_bytes: bavail * bsize,
    session_count: countSessions(source),
  };
  const plan = entries.flatMap((entry): ReportItem[] => {
    const name = rawPath(entry.path).toString();
    const item = { kind: "data", source: join(source.home, name), details: {} };
    if (!isCopied(entry)) {
      return [{ ...item, status: "skipped", reason: "a connection of a running program", destination: null }];
    }
    if (name.includes("/")) return [];
    const status = isApplied ? "migrated" : "planned";
    return [{ ...item, status, reason: "", destination: join(target.home, name) }];
  });
  return {
    source: source.home,
    source_kind: kind,
    target: target.home,
    apply: isApplied,
    output_dir: join(receiptRoot(target), randomUUID()),
    items: [...obstacles(request, preflight), ...plan] as readonly ReportItem[],
    candidates: [],
    config_transforms: movedDirectories(source, target).transforms,
    secret_relocations: [],
    paused_jobs: [],
    notes: ["Keys are not taken over."],
    preflight,
  };
}

type Report = ReturnType<typeof describe>;

function obstacles({ mayReplace, source, target }: ImportRequest, preflight: Preflight): ReportItem[] {
  const found: ReportItem[] = [];
  if (preflight.source_gateway_running) {
    const reason = "a gateway is running on the source home; stop it and re-run";
    found.push(obstacle("source", reason, { source: source.home, ...codeOf("source_snapshot_locked") }));
  }
  if (preflight.target_gateway_running) {
    const reason = "a gateway is running on the target home; stop it and re-run";
    found.push(obstacle("preflight/gateway", reason, { source: target.home }));
  }
  if (preflight.schema_ahead) {
    found.push(obstacle("preflight/schema", "the old installation was used with a newer version"));
  }
  if (preflight.disk_required_bytes > preflight.disk_free_bytes) {
    found.push(obstacle("preflight/disk", "there is not enough space on the disk"));
  }
  if (openJournals(target).length > 0) {
    found.push(obstacle("target", "an earlier operation on the target home is not finished"));
  }
  const holdsData = isFilledDirectory(target.workspace) || countSessions(target) > 0;
  if (holdsData && !mayReplace) {
    const reason = "the target already holds data, which would be replaced";
    found.push(obstacle("preflight/target", reason, { destination: target.home }));
  }
  return found;
}

function configVersion({ config }: Profile): number {
  const version = parseConfig(readOptional(config)?.toString("utf8") ?? "")?.config_version;
  return typeof version === "number" ? version : 0;
}

/** A configured folder inside the old home becomes one inside the new home, so that the old installation stays as it is. */
function movedDirectories(source: Profile, target: Profile) {
  let text = readOptional(source.config)?.toString("utf8") ?? "";
  const config = parseConfig(text) ?? {};
  const transforms: { readonly key: string; readonly value: string }[] = [];
  for (const key of ["state_dir", "workspace_dir"] as const) {
    const path = configuredDirectory(config, key, source.home, homedir());
    if (!path?.startsWith(source.home + sep)) continue;
    const value = join(target.home, relative(source.home, path));
    text = editToml(text, [{ table: "", key, value }]);
    transforms.push({ key, value });
  }
  return { text, transforms };
}

/** Makes the new home: a copy of the source, with what it takes over from the home that it replaces. */
function stageHome({ source, target }: ImportRequest, home: Profile): void {
  const entries = listHome(source.home);
  copyHome(entries, source.home, home.home);
  const marks = (found: typeof entries) =>
    found.map(({ path, status }) => `${path}:${status.size}:${status.mtimeMs}`).join("\n");
  if (marks(entries) !== marks(listHome(source.home))) throw new SourceChanged();
  const { text, transforms } = movedDirectories(source, target);
  if (transforms.length > 0) writeFlushed(home.config, text);
  // The user stays signed in: only a sign-out ends a session at the account's service.
  if (isDirectory(target.account)) cpSync(target.account, home.account, { recursive: true });
  // The new home goes on from the old one's revision, so that a command which was prepared for the old one is refused.
  raiseRevision(home, readRevision(target));
  makePrivateDirectory(receiptRoot(home));
}

function stageReceipt({ kind, source, target }: ImportRequest, report: Report, folder: string): void {
  makePrivateDirectory(folder);
  const proof = {
    source: source.home,
    source_kind: kind,
    target: target.home,
    at: new Date().toISOString(),
    provider_connection: providerConnection(source),
    report,
  };
  writeFlushed(join(folder, RECEIPT), JSON.stringify(proof));
}

/** Replaces the home by a copy of the source, or changes nothing. */
async function replace(request: ImportRequest, report: Report, step: ImportStep): Promise<void> {
  const { target } = request;
  forgetAbandonedImports(target);
  const transaction = basename(report.output_dir);
  const staging = join(target.userData, `${STAGING}${transaction}`);
  const home = new Profile(join(staging, "pellowmarsh"));
  const receipt = join(staging, "receipt");
  const backup = join(target.userData, "backups", "profile-import", transaction, "pellowmarsh");
  try {
    makePrivateDirectory(staging);
    stageHome(request, home);
    stageReceipt(request, report, receipt);
    await step("before-commit");
    // An empty home is not moved away: if a second run has to finish the import, that move would take the new home away.
    const isKept = isFilledDirectory(target.home);
    if (isKept) makePrivateDirectory(join(backup, ".."));
    const moves = [
      ...(isKept ? [{ from: target.home, to: backup }] : []),
      { from: home.home, to: target.home },
      { from: receipt, to: report.output_dir },
    ];
    writeJournal(target, "profile-replace", transaction, { moves });
  } catch (error) {
    // The journal may be there although writing it has failed. The next command would then move the old home away for nothing.
    removeJournal(target, "profile-replace");
    rmSync(staging, { recursive: true, force: true });
    throw error;
  }
  await step("after-journal");
  await finishReplacement(target, step);
  rmSync(staging, { recursive: true, force: true });
}
