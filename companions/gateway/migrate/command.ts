/** `migrate pellowmarsh` and `migrate verify-pellowmarsh-import`. The target is always the profile of the environment. */
import { statSync } from "node:fs";
import { parseArgs } from "node:util";
import type { Control } from "../../common/control.ts";
import { isDirectory, readOptional } from "../../common/files.ts";
import { Profile } from "../profile.ts";
import { ProfileLock } from "../profile-lock.ts";
import { forgetAbandonedImports, importHome } from "./import.ts";
import { matchingReceipts } from "./receipts.ts";
import { countSessions, listHome, SOURCE_KINDS, sizeOf } from "./source-home.ts";

/** Less than the caller waits. */
const LOCK_WAIT_MS = 50_000;

/**
 * Parses strictly: parseArgs throws on an option that isn't listed here and on a stray word, so a
 * misspelt flag stops the command before it touches a profile.
 */
function parseOptions(words: readonly string[]) {
  const text = { type: "string" } as const;
  const flag = { type: "boolean" } as const;
  const { values } = parseArgs({
    args: [...words],
    options: {
      source: text,
      kind: text,
      "source-kind": text,
      target: text,
      "inspect-candidate": flag,
      apply: flag,
      "replace-target": flag,
      "confirm-replace-target": text,
      "transaction-id": text,
      "exclude-transaction-id": { type: "string", multiple: true },
      json: flag,
    },
  });
  // Both spellings mean the same, and `--kind` wins when both are given.
  const kind = values.kind ?? values["source-kind"] ?? "";
  if (!values.source || !SOURCE_KINDS.includes(kind))
    throw new Error("--source and a known kind are needed.");
  return { ...values, source: new Profile(values.source), kind };
}

type Options = ReturnType<typeof parseOptions>;

/**
 * Takes no lock and changes nothing itself. It relies on runMigration having checked that the
 * source is a folder, since statSync throws on a missing path. Receipts that can't be read (null)
 * count as not imported before.
 */
function describeCandidate({ kind, source }: Options, target: Profile) {
  return {
    candidate: {
      kind,
      path: source.home,
      version: readOptional(`${source.state}/version`)?.toString("utf8").trim() ?? null,
      estimated_activity_at: statSync(source.home).mtime.toISOString(),
      session_count: countSessions(source),
      size_bytes: sizeOf(listHome(source.home)),
      previously_imported: (matchingReceipts(target, identityOf(source, kind, target)) ?? []).length > 0,
    },
  };
}

/**
 * The same three fields select the receipts and are repeated in the answer of verify, so their
 * names are part of the output.
 */
const identityOf = (source: Profile, kind: string, target: Profile) => ({
  source: source.home,
  source_kind: kind,
  target: target.home,
});

/** Says which imports have committed, once none is under way. */
async function verify({ kind, source, ...options }: Options, target: Profile) {
  const identity = identityOf(source, kind, target);
  // Holding the lock means that no import is at work on this profile, so staging folders found now
  // are leftovers and may go. The receipts are read before the release, or a new import could
  // commit in between.
  const lock = await ProfileLock.take(target.fingerprint, LOCK_WAIT_MS);
  if (lock) forgetAbandonedImports(target);
  // Null here has two causes, no lock or damaged receipts. The outcome below tests the lock first
  // to tell them apart.
  const receipts = lock && matchingReceipts(target, identity);
  await lock?.release();
  const excluded = options["exclude-transaction-id"] ?? [];
  const wanted = options["transaction-id"];
  const matching = (receipts ?? []).filter(({ id }) => !excluded.includes(id));
  // Without a wanted id the first match counts. Exclusion goes first: with receipts a and b,
  // excluding a and wanting a finds nothing, while matching_transaction_ids still lists b.
  const found = matching.find(({ id }) => !wanted || id === wanted);
  const [outcome, stable_code] = !lock
    ? ["unsafe", "profile_locked"]
    : !receipts
      ? ["invalid", "receipt_damaged"]
      : found
        ? ["verified", "import_verified"]
        : ["not_found", "import_not_found"];
  return {
    schema_version: 1,
    outcome,
    stable_code,
    ...identity,
    transaction_id: found?.id ?? "",
    matching_transaction_ids: matching.map(({ id }) => id),
    provider_connection: found?.provider_connection ?? null,
    report: found?.report ?? null,
  };
}

/** Runs one command; answers the exit status. */
export async function runMigration(words: readonly string[], control: Control): Promise<number> {
  const [name = "", ...rest] = words;
  const options = parseOptions(rest);
  const { apply = false, kind, source } = options;
  const target = new Profile(process.env.PELLOWMARSH_STATE_DIR ?? "");
  const isVerifying = name === "verify-pellowmarsh-import";
  if (!isVerifying && name !== "pellowmarsh") throw new Error(`unknown migrate command "${name}"`);
  if (!isVerifying && !isDirectory(source.home)) throw new Error("the source is no folder");
  if (isVerifying && options.target !== target.home) throw new Error("the target is another profile");
  // Consent takes the flag and the exact home path together. Otherwise a target that holds data
  // becomes an error item in the report, not an exception.
  const mayReplace = options["replace-target"] === true && options["confirm-replace-target"] === target.home;
  const word = isVerifying
    ? "verify"
    : apply
      ? "apply"
      : options["inspect-candidate"]
        ? "inspect"
        : "preview";
  // The chosen fault is kept here and played out only when the answer is written, after the real
  // work is done.
  const fault = await control.strike(word, ["garbage", "flood", "wrong"]);
  // When the result can't be read, the desktop shows this first line to the user.
  control.chatter(apply ? "The import did not finish." : `migrate ${word}`);
  const document = isVerifying
    ? await verify(options, target)
    : options["inspect-candidate"]
      ? describeCandidate(options, target)
      : await importHome({ source, kind, target, isApplied: apply, mayReplace }, (step) =>
          control.strike(`apply ${step}`),
        );
  // Only an import or its preview has items. A preview that meets an obstacle therefore fails too,
  // and exits with 1.
  const hasFailed = "items" in document && document.items.some(({ status }) => status === "error");
  control.note("migrate", { command: word, hasFailed });
  // At this point the import has committed. A cut leaves the caller 40 characters of JSON and
  // status 1 although the home was replaced, which only verify can then tell.
  const cut = apply && !hasFailed ? await control.strike("apply after-commit", ["cut"]) : null;
  const text = JSON.stringify(fault?.do === "wrong" ? { ...document, target: "/elsewhere" } : document);
  if (fault?.do === "flood") process.stdout.write(" ".repeat(40 * 1024 * 1024));
  process.stdout.write(fault?.do === "garbage" ? "not a document" : cut ? text.slice(0, 40) : text);
  // Verify exits with 0 even for `not_found` or `unsafe`; its caller has to read the outcome.
  return hasFailed || cut ? 1 : 0;
}
