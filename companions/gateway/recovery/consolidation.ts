/**
 * Moves the profiles of older builds into the backups, once, and names the credential that the primary profile should
 * take over. A run that was killed is finished by the next one.
 */
import { createHash, randomUUID } from "node:crypto";
import { readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join, sep } from "node:path";
import { parseArgs } from "node:util";
import type { Control } from "../../common/control.ts";
import {
  exists,
  flushDirectory,
  isDirectory,
  makePrivateDirectory,
  readOptional,
  replaceFile,
} from "../../common/files.ts";
import { record } from "../../common/http.ts";
import { configuredDirectory, parseConfig } from "../configuration.ts";
import { Profile } from "../profile.ts";
import { ProfileLock } from "../profile-lock.ts";
import { editToml } from "../toml-edit.ts";
import { raiseRevision, readRevision } from "./revision.ts";

/**
 * The answer of both commands. A receipt is stored in the same shape, with the transaction's id
 * added.
 */
interface Consolidation {
  readonly schema_version: 1;
  readonly outcome: "noop" | "consolidated" | "blocked";
  readonly stable_code: string;
  readonly primary_home: string;
  readonly credential_adoption_status: "pending" | "complete" | "not_required";
  readonly configuration_source_recovery_id: string | null;
  readonly configuration_source_credential_path: string | null;
  readonly configuration_source_credential_sha256: string | null;
  readonly configuration_source_credential_size: number | null;
  readonly backup_path: string | null;
  readonly receipt_path: string | null;
  readonly consumed_recovery_ids: readonly string[];
  readonly revision: number;
  readonly errors: readonly string[];
}

/**
 * Matches version 4 UUIDs, as randomUUID makes them. Folder names, the marker's text and
 * --transaction-id are all held against it before they become part of a path, so a text with a
 * separator in it doesn't get there.
 */
const PROFILE_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
const CREDENTIAL = "desktop-credential.json";
const CONTAINER = "recovery-profiles";
/**
 * Each value is the one that means "no", which is true for the first key and false for the other
 * two.
 */
const REFUSALS = [
  { key: "disable_network_observability", value: true },
  { key: "product_analytics_enabled", value: false },
  { key: "reliability_diagnostics_enabled", value: false },
];

/** The folders of a container that are profiles, in the order of their names. Links don't count. */
function profileIds(container: string): string[] {
  // A missing container is the normal case before the first consolidation and counts as an empty
  // one.
  if (!isDirectory(container)) return [];
  return readdirSync(container)
    .filter((name) => PROFILE_ID.test(name) && isDirectory(join(container, name)))
    .sort();
}

/**
 * Gives every field a default. The description of a consolidation and a receipt that is read back
 * are both spread over it, so a new field needs its default here.
 */
function empty(profile: Profile, outcome: "noop" | "blocked", stable_code: string, errors: string[] = []) {
  return {
    schema_version: 1,
    outcome,
    stable_code,
    primary_home: profile.home,
    credential_adoption_status: "not_required",
    configuration_source_recovery_id: null,
    configuration_source_credential_path: null,
    configuration_source_credential_sha256: null,
    configuration_source_credential_size: null,
    backup_path: null,
    receipt_path: null,
    consumed_recovery_ids: [],
    revision: readRevision(profile),
    errors,
  } satisfies Consolidation;
}

/** The credential that was written last; the profile that it belongs to is the one that was in use. */
function findSource(archive: string, ids: readonly string[]) {
  // Moving a profile's folder leaves the times of the files in it alone, so the order is the same
  // before and after archiving. Of credentials written at 100 and 200, the second is taken. The
  // result is undefined when no profile has a credential file.
  const found = ids
    .map((id) => ({ id, path: join(archive, id, CREDENTIAL) }))
    .filter(({ path }) => exists(path) && statSync(path).isFile())
    .map((source) => ({ ...source, writtenAt: statSync(source.path).mtimeMs }))
    .sort((a, b) => b.writtenAt - a.writtenAt);
  return found[0];
}

/**
 * Callers only ask whether there is something: a configuration that can't be parsed, one without
 * an llm table and one with an empty provider all count as having no service.
 */
function modelService(config: Buffer): unknown {
  return record(parseConfig(config.toString("utf8"))?.llm)?.provider;
}

/**
 * The older configuration as another home can use it. Folders of its own home have gone into the backups, and what the
 * user has refused meanwhile stays refused.
 */
function adapted(older: string, olderHome: string, own: string): string {
  const config = parseConfig(older) ?? {};
  // The separator at the end keeps neighbours apart: for the home /a/pellowmarsh, the folder
  // /a/pellowmarsh/work is dropped from the configuration, while /a/pellowmarsh-data stays.
  const gone = (["state_dir", "workspace_dir"] as const).filter((key) =>
    configuredDirectory(config, key, olderHome, homedir())?.startsWith(olderHome + sep),
  );
  const privacy = record(parseConfig(own)?.privacy);
  // Only a refusal is carried over. If the own configuration has product_analytics_enabled = true
  // and the older one has false, the older value stays.
  const refused = REFUSALS.filter(({ key, value }) => privacy?.[key] === value);
  // Edits the older text in place of writing a new one from the parsed table. An undefined value
  // takes the key out, and the empty table name means the top level.
  return editToml(older, [
    ...gone.map((key) => ({ table: "", key, value: undefined })),
    ...refused.map((refusal) => ({ table: "privacy", ...refusal })),
  ]);
}

/**
 * Keeps no progress in memory. What is still to do can be read from three places below the
 * user-data folder: the container with the waiting profiles, the backups with one folper for each
 * transaction, and the marker. The caller must hold the locks of the primary home and of the homes
 * listed here before it changes anything.
 */
class Archive {
  readonly profile: Profile;
  readonly #legacy: string;
  readonly #backups: string;
  /** Exists while a consolidation runs, and names it. */
  readonly #marker: string;

  constructor(userData: string, primaryHome: string) {
    this.profile = new Profile(primaryHome);
    this.#legacy = join(userData, CONTAINER);
    this.#backups = join(userData, "backups", "profile-consolidation");
    this.#marker = join(userData, ".pellowmarsh-profile-consolidation.json");
  }

  /**
   * Lists only profiles that still wait in the container; those already moved to the backups are
   * not among them.
   */
  get homes(): string[] {
    return profileIds(this.#legacy).map((id) => join(this.#legacy, id, "pellowmarsh"));
  }

  /**
   * The order makes a killed run repeatable: the marker is written first, then the folders move,
   * the configuration is taken over, the receipt is written, and the marker goes last. The next
   * run finds the marker and goes through the same steps with the same transaction.
   */
  async consolidate(
    step: (name: "before-receipt" | "after-receipt") => Promise<unknown>,
  ): Promise<Consolidation> {
    const interrupted = readOptional(this.#marker)?.toString("utf8").trim();
    const waiting = profileIds(this.#legacy);
    // A marker alone is reason enough to go on, since the earlier run may have been killed after
    // it had moved the last folder.
    if (!waiting.length && !interrupted) return this.#latest();
    // A marker with any other text can't name a backup. A new id then replaces it before a folder
    // is moved, so that the next run could find the backup.
    const transaction = interrupted && PROFILE_ID.test(interrupted) ? interrupted : randomUUID();
    if (transaction !== interrupted) replaceFile(this.#marker, transaction);
    const backup = join(this.#backups, transaction);
    const archive = join(backup, CONTAINER);
    makePrivateDirectory(archive);
    // A rename moves a profile as a whole, so each one is either still waiting or archived. After
    // a kill, only the ones still waiting are moved here.
    for (const id of waiting) renameSync(join(this.#legacy, id), join(archive, id));
    // The container may not exist when nothing was waiting, so it is flushed only after a move.
    // Both flushes come before the receipt that lists the moved profiles.
    if (waiting.length) flushDirectory(this.#legacy);
    flushDirectory(archive);
    await step("before-receipt");
    this.#takeConfiguration(archive);
    const result = this.#describe(backup, archive);
    // There is no result when the archive holds no profile, as when a marker was found but nothing
    // had been moved or was waiting. The backup is then removed, and the answer comes from an
    // earlier receipt.
    if (result)
      replaceFile(join(backup, "receipt.json"), JSON.stringify({ ...result, transaction_id: transaction }));
    else rmSync(backup, { recursive: true });
    await step("after-receipt");
    // Until this line, another run would take up the same transaction and write its receipt again.
    rmSync(this.#marker);
    return result ?? this.#latest();
  }

  /** A profile without a model service goes on with the configuration that the credential belongs to. */
  #takeConfiguration(archive: string): void {
    const source = findSource(archive, profileIds(archive));
    const older = source && readOptional(join(archive, source.id, "pellowmarsh", "config.toml"));
    const own = readOptional(this.profile.config);
    // This also makes a repeated run harmless: after the first one the own configuration has a
    // model service, so the kept copy isn't overwritten with the configuration that replaced it.
    if (!older || !own || modelService(own) || !modelService(older)) return;
    // The home as it was before the move, because the paths in the older configuration still name
    // that place.
    const olderHome = join(this.#legacy, source.id, "pellowmarsh");
    const config = adapted(older.toString("utf8"), olderHome, own.toString("utf8"));
    // The replaced configuration may hold more than the choice of models, so it is kept.
    replaceFile(join(archive, "..", "replaced-config.toml"), own);
    // Follows the copy, so a run killed between the two still finds the own configuration in its
    // place and does both again.
    replaceFile(this.profile.config, config);
    // Makes commands stale that were prepared against the replaced configuration.
    raiseRevision(this.profile);
  }

  /**
   * Reads the archive's folders, not the list of what this run has moved, so profiles that a
   * killed run moved are named too.
   */
  #describe(backup: string, archive: string): Consolidation | null {
    const consumed = profileIds(archive);
    if (!consumed.length) return null;
    const source = findSource(archive, consumed);
    // Hash and size are taken from the bytes in the archive, at the path that the answer names.
    const credential = source && readFileSync(source.path);
    return {
      ...empty(this.profile, "noop", "profile_consolidation_complete"),
      outcome: "consolidated",
      credential_adoption_status: source ? "pending" : "not_required",
      configuration_source_recovery_id: source?.id ?? null,
      configuration_source_credential_path: source?.path ?? null,
      configuration_source_credential_sha256: credential
        ? createHash("sha256").update(credential).digest("hex")
        : null,
      configuration_source_credential_size: credential?.length ?? null,
      backup_path: backup,
      receipt_path: join(backup, "receipt.json"),
      consumed_recovery_ids: consumed,
    };
  }

  #receipt(transaction: string): Consolidation | null {
    const text = readOptional(join(this.#backups, transaction, "receipt.json"))?.toString("utf8");
    const receipt = text ? record(JSON.parse(text)) : null;
    if (!receipt) return null;
    // The id is no part of an answer. The revision in the receipt replaces the present one, so a
    // repeated answer shows the revision at the time of the consolidation.
    const { transaction_id: _, ...result } = receipt;
    // Written by this file, which also knows every field's default.
    return { ...empty(this.profile, "noop", ""), ...result };
  }

  /** What the last consolidation said; one whose credential still waits comes first. */
  #latest(): Consolidation {
    // A backup without a receipt drops out through the empty array. A pending receipt counts 1 and
    // another one 0, so the difference puts the pending one first.
    const receipts = profileIds(this.#backups)
      .flatMap((id) => this.#receipt(id) ?? [])
      .sort(
        (a, b) =>
          Number(b.credential_adoption_status === "pending") -
          Number(a.credential_adoption_status === "pending"),
      );
    const [latest] = receipts;
    return latest
      ? { ...latest, outcome: "noop" }
      : empty(this.profile, "noop", "profile_consolidation_not_needed");
  }

  /** Notes that the shell has taken over the credential, or decided against it. */
  acknowledge(transaction: string): Consolidation {
    // A missing --transaction-id arrives here as an empty text, fails the pattern and is answered
    // like an unknown one.
    const receipt = PROFILE_ID.test(transaction) ? this.#receipt(transaction) : null;
    if (!receipt)
      return empty(this.profile, "blocked", "consolidation_not_found", ["There is no such consolidation."]);
    const complete = { ...receipt, credential_adoption_status: "complete" } as const;
    // The file is rewritten only while the status is pending, so a second acknowledgement gives
    // the same answer without writing. The stored outcome stays as it was.
    if (receipt.credential_adoption_status === "pending") {
      replaceFile(
        join(this.#backups, transaction, "receipt.json"),
        JSON.stringify({ ...complete, transaction_id: transaction }),
      );
    }
    return { ...complete, outcome: "noop" };
  }
}

/** Takes the locks of all profiles or of none. */
async function lockAll(homes: readonly string[]): Promise<ProfileLock[] | null> {
  const locks: ProfileLock[] = [];
  for (const home of homes) {
    const lock = await ProfileLock.take(new Profile(home).fingerprint);
    if (lock) locks.push(lock);
    else {
      // What was already taken is given back first, so a caller that gets null has nothing to
      // release.
      await Promise.all(locks.map((held) => held.release()));
      return null;
    }
  }
  return locks;
}

/** `recovery consolidate-profiles` and `recovery acknowledge-profile-credential`; answers the exit status. */
export async function runConsolidation(words: readonly string[], control: Control): Promise<number> {
  const [name = "", ...rest] = words;
  const text = { type: "string" } as const;
  const { values } = parseArgs({
    args: rest,
    options: { "user-data": text, "primary-home": text, "transaction-id": text, json: { type: "boolean" } },
  });
  const { "user-data": userData, "primary-home": home, "transaction-id": transaction } = values;
  if (!userData || !home) throw new Error("--user-data and --primary-home are needed.");
  const fault = await control.strike(name, ["refuse", "garbage"]);
  control.chatter(`recovery ${name}`);
  const archive = new Archive(userData, home);
  // A struck refusal takes no lock and goes the way of a profile that is in use, with a code of
  // its own if the fault has one.
  const locks = fault?.do === "refuse" ? null : await lockAll([home, ...archive.homes]);
  const result = !locks
    ? empty(archive.profile, "blocked", String(fault?.code ?? "profile_locked"), [
        "A profile is still in use.",
      ])
    : name === "consolidate-profiles"
      ? await archive.consolidate((step) => control.strike(`${name} ${step}`))
      : archive.acknowledge(transaction ?? "");
  await Promise.all((locks ?? []).map((lock) => lock.release()));
  control.note("recovery", { command: name, outcome: result.outcome, code: result.stable_code });
  process.stdout.write(fault?.do === "garbage" ? "not a document" : JSON.stringify(result));
  // Only "blocked" gives 2. A run that found nothing to do succeeds, and a garbled output keeps
  // the status of the real result.
  return result.outcome === "blocked" ? 2 : 0;
}
