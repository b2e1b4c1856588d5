/**
 * `recovery cleanup-inspect` and `recovery cleanup-apply`: lists what a mode covers, and deletes exactly that, now or once
 * the application has ended.
 */
import { join, resolve } from "node:path";
import { text } from "node:stream/consumers";
import { parseArgs } from "node:util";
import type { Control } from "../../common/control.ts";
import { exists } from "../../common/files.ts";
import { record } from "../../common/http.ts";
import { Profile } from "../profile.ts";
import { ProfileLock } from "../profile-lock.ts";
import { CLEANUP_MODES, type CleanupMode, type CleanupReport, listCleanup } from "./cleanup-inventory.ts";
import { leaveRest, putAside, remove, removeLeftovers } from "./deletion.ts";
import { removeJournal, writeJournal } from "./journal.ts";
import { raiseRevision } from "./revision.ts";

/** A gateway that has just been stopped may still hold the lock for a moment. */
const LOCK_WAIT_MS = 5_000;

interface Options {
  readonly userData: string;
  readonly mode: CleanupMode;
  readonly transactionId: string | undefined;
  readonly expectedRevision: string | undefined;
  readonly expectedFingerprint: string | undefined;
  readonly isConfirmed: boolean;
  readonly isAfterExit: boolean;
}

function parseOptions(words: readonly string[]): Options {
  const text = { type: "string" } as const;
  const flag = { type: "boolean" } as const;
  const { values } = parseArgs({
    args: [...words],
    options: {
      "user-data": text,
      mode: text,
      "profile-kind": text,
      "transaction-id": text,
      "expected-revision": text,
      "expected-scope-fingerprint": text,
      "confirm-user-data": text,
      "after-parent-exit": flag,
      json: flag,
    },
  });
  const mode = CLEANUP_MODES.find((known) => known === values.mode);
  const { "user-data": userData } = values;
  if (!userData || !mode || values["profile-kind"] !== "primary") {
    throw new Error("--user-data, --mode and --profile-kind primary are needed.");
  }
  return {
    userData: resolve(userData),
    mode,
    transactionId: values["transaction-id"],
    expectedRevision: values["expected-revision"],
    expectedFingerprint: values["expected-scope-fingerprint"],
    isConfirmed: values["confirm-user-data"] === userData,
    isAfterExit: values["after-parent-exit"] === true,
  };
}

const COMPLETE = { outcome: "complete", stable_code: "cleanup_complete" } as const;
const PARTIAL = { outcome: "partial", stable_code: "cleanup_partial" } as const;
const blocked = (report: CleanupReport, stable_code: string): CleanupReport => ({
  ...report,
  outcome: "blocked",
  stable_code,
});

/** Runs the work under the profile's lock, on a listing that holds as long as it runs. */
async function locked(
  { userData, mode }: Options,
  work: (report: CleanupReport, lock: ProfileLock) => Promise<CleanupReport>,
): Promise<CleanupReport> {
  const lock = await ProfileLock.take(new Profile(join(userData, "pellowmarsh")).fingerprint, LOCK_WAIT_MS);
  if (!lock) return blocked(listCleanup(userData, mode), "profile_locked");
  try {
    const report = listCleanup(userData, mode);
    return report.outcome === "ready" ? await work(report, lock) : report;
  } finally {
    await lock.release();
  }
}

/** A reset deletes its files at once. A deletion first gives everything another name. `step` runs before each change. */
async function deleteListed(report: CleanupReport, userData: string, step: () => Promise<unknown>) {
  const profile = new Profile(join(userData, "pellowmarsh"));
  const isReset = report.mode === "reset-current-settings";
  removeLeftovers(userData);
  try {
    writeJournal(profile, "profile-cleanup", report.transaction_id);
  } catch {
    // A full disk is a reason to delete, and nothing here needs the journal to go on.
  }
  const doomed: { readonly item: CleanupReport["items"][number]; readonly path: string }[] = [];
  for (const item of report.items.filter(({ exists }) => exists)) {
    if (!isReset) await step();
    doomed.push({ item, path: isReset ? item.path : putAside(item.path) });
  }
  const left = new Map<string, string>();
  for (const { item, path } of doomed) {
    await step();
    if (!remove(path)) left.set(item.path, path);
  }
  if (isReset && exists(profile.state)) raiseRevision(profile);
  removeJournal(profile, "profile-cleanup");
  // What could not be deleted is listed under the name that it has now.
  const items = listCleanup(userData, report.mode).items.map((item) => {
    const path = left.get(item.path);
    return path ? { ...item, path, exists: true } : item;
  });
  return { ...report, items, ...(left.size === 0 ? COMPLETE : PARTIAL) };
}

function apply(options: Options, control: Control): Promise<CleanupReport> {
  const { expectedRevision, isConfirmed, transactionId, userData } = options;
  if (!isConfirmed) throw new Error("--confirm-user-data differs from --user-data.");
  return locked(options, async (report) => {
    const isSame = transactionId === report.transaction_id && expectedRevision === String(report.revision);
    if (!isSame) return blocked(report, "stale_transaction");
    return deleteListed(report, userData, () => control.strike("cleanup-apply halfway"));
  });
}

/** The fingerprint that the user has approved; null when the line is not whole, or says something else. */
function approvedFingerprint(input: string): string | null {
  const end = input.indexOf("\n");
  if (end < 0) return null;
  try {
    const { schema_version: version, scope_fingerprint: fingerprint } =
      record(JSON.parse(input.slice(0, end))) ?? {};
    return version === 1 && typeof fingerprint === "string" ? fingerprint : null;
  } catch {
    return null;
  }
}

/** The application has ended and gets no answer. The result goes into the event log. */
async function applyAfterExit(options: Options): Promise<CleanupReport> {
  const { expectedFingerprint, isConfirmed, mode, userData } = options;
  // The input ends with the application, which writes to its folder until then.
  const approved = approvedFingerprint(await text(process.stdin));
  if (!isConfirmed || approved === null || approved !== expectedFingerprint) {
    return blocked(listCleanup(userData, mode), "approval_incomplete");
  }
  return locked(options, async (report, lock) => {
    if (report.scope_fingerprint !== approved) return blocked(report, "scope_changed");
    removeLeftovers(userData);
    const aside = putAside(userData);
    // If the application is started at this moment, it makes a new folder, and needs the lock for that.
    await lock.release();
    if (remove(aside)) return { ...report, ...COMPLETE };
    leaveRest(aside, userData);
    return { ...report, ...PARTIAL };
  });
}

/** Answers the exit status. */
export async function runCleanup(words: readonly string[], control: Control): Promise<number> {
  const [name = "", ...rest] = words;
  const options = parseOptions(rest);
  const fault = await control.strike(name, ["refuse", "garbage", "flood", "cut", "wrong"]);
  control.chatter(`recovery ${name}`);
  const listing = listCleanup(options.userData, options.mode);
  let report: CleanupReport;
  if (fault?.do === "refuse") report = blocked(listing, String(fault.code ?? "refused"));
  else if (name === "cleanup-inspect") report = listing;
  else report = await (options.isAfterExit ? applyAfterExit(options) : apply(options, control));
  if (fault?.do === "wrong") {
    const more = { kind: "more", path: join(options.userData, "more"), exists: false, identity: null };
    report = { ...report, items: [...report.items, more] };
  }
  const { mode, outcome, stable_code: code } = report;
  control.note("recovery", { command: name, mode, outcome, code });
  const document = JSON.stringify(report);
  if (fault?.do === "flood") process.stdout.write(" ".repeat(3 * 1024 * 1024));
  if (fault?.do === "garbage") process.stdout.write("not a document");
  else process.stdout.write(fault?.do === "cut" ? document.slice(0, document.length / 2) : document);
  return outcome === "ready" || outcome === "complete" ? 0 : 2;
}
