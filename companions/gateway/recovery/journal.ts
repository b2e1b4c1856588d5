/**
 * Journals of operations that take several steps. They lie beside the profile's home while the operation runs; one that
 * stays behind tells the next command what was interrupted.
 */
import { randomUUID } from "node:crypto";
import { renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { flushDirectory, makePrivateDirectory, readOptional, replaceFile } from "../../common/files.ts";
import { record } from "../../common/http.ts";
import { startIdentity } from "../process-identity.ts";
import type { JournalKind, Profile } from "../profile.ts";

export interface Journal {
  readonly kind: JournalKind;
  readonly transactionId: string;
  /** Whether the process that wrote it still works on it. */
  readonly isRunning: boolean;
  /** What the operation has noted for a command that has to finish it. */
  readonly notes: Readonly<Record<string, unknown>>;
}

/** In the order in which an inspection reports them. */
const KINDS: readonly JournalKind[] = [
  "desktop-settings-transaction",
  "profile-cleanup",
  "profile-replace",
  "import-commit",
  "workspace-patch",
];

export function readJournal(profile: Profile, kind: JournalKind): Journal | null {
  let notes: Journal["notes"] = {};
  try {
    const text = readOptional(profile.journal(kind));
    if (!text) return null;
    notes = record(JSON.parse(text.toString("utf8"))) ?? {};
  } catch {
    // Its existence alone says that the operation was interrupted.
  }
  const { transaction_id: id, pid, start_identity: started } = notes;
  return {
    kind,
    transactionId: typeof id === "string" && id ? id : `${kind}-${profile.fingerprint.slice(0, 16)}`,
    isRunning: typeof pid === "number" && typeof started === "string" && startIdentity(pid) === started,
    notes,
  };
}

/** The journals that lie there, the most pressing first. */
export function openJournals(profile: Profile): Journal[] {
  return KINDS.flatMap((kind) => readJournal(profile, kind) ?? []);
}

export function writeJournal(
  profile: Profile,
  kind: JournalKind,
  transactionId: string,
  notes: Readonly<Record<string, unknown>> = {},
): void {
  const writer = { pid: process.pid, start_identity: startIdentity(process.pid) };
  replaceFile(
    profile.journal(kind),
    JSON.stringify({ ...notes, schema_version: 1, transaction_id: transactionId, ...writer }),
  );
}

/** Moves a damaged journal into the backups, where support can look at it. */
export function putJournalAside(profile: Profile, kind: JournalKind): void {
  const backups = join(profile.userData, "backups");
  makePrivateDirectory(backups);
  renameSync(profile.journal(kind), join(backups, `damaged-${kind}-${randomUUID()}.json`));
  flushDirectory(profile.userData);
}

export function removeJournal(profile: Profile, kind: JournalKind): void {
  rmSync(profile.journal(kind), { force: true });
  flushDirectory(profile.userData);
}
