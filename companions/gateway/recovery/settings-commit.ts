/**
 * Replaces `config.toml` and the desktop credential together or not at all, also when the process is killed at any point. The
 * journal is the commit: before it is written, nothing has changed. While it is there, the new texts wait beside their targets
 * under fixed names, so that any later command can finish.
 */
import { randomUUID } from "node:crypto";
import { renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { exists, flushDirectory, readOptional, replaceFile, writeFlushed } from "../../common/files.ts";
import { hasExactly, record } from "../../common/http.ts";
import { parseConfig } from "../configuration.ts";
import type { Profile } from "../profile.ts";
import { readJournal, removeJournal, writeJournal } from "./journal.ts";
import { Refusal } from "./protocol.ts";
import { raiseRevision, readRevision } from "./revision.ts";

const KIND = "desktop-settings-transaction";
const TRANSACTION_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export interface SettingsPair {
  /** Null when the file must not exist. */
  readonly expectedConfig: string | null;
  readonly config: string;
  readonly expectedCredential: string | null;
  readonly credential: string;
}

function parseObject(text: string): Readonly<Record<string, unknown>> | null {
  try {
    return record(JSON.parse(text));
  } catch {
    return null;
  }
}

/** The command's input document. A text that the gateway could not read afterwards is refused here. */
export function parseSettingsPair(input: string): SettingsPair {
  const value = parseObject(input);
  const { expected_config, config, expected_credential, credential } = value ?? {};
  const isOptional = (text: unknown): text is string | null => text === null || typeof text === "string";
  if (
    !value ||
    !hasExactly(value, "expected_config", "config", "expected_credential", "credential") ||
    !isOptional(expected_config) ||
    !isOptional(expected_credential) ||
    typeof config !== "string" ||
    typeof credential !== "string" ||
    !parseConfig(config) ||
    !parseObject(credential)
  ) {
    throw new Refusal("settings_invalid");
  }
  return { expectedConfig: expected_config, config, expectedCredential: expected_credential, credential };
}

function waiting(profile: Profile) {
  return { config: `${profile.config}.next`, credential: `${profile.credential}.next` };
}

function holds(path: string, expected: string | null): boolean {
  const bytes = readOptional(path);
  return expected === null ? bytes === null : bytes?.equals(Buffer.from(expected)) === true;
}

/** A named point within the commit, where a test may end the process. */
export type CommitStep = (
  name: "before-journal" | "after-journal" | "between-renames" | "before-end",
) => Promise<unknown>;

/** Removes the texts of a commit that never came about. Only for the holder of the profile's lock. */
export function forgetAbandonedSettings(profile: Profile): void {
  if (exists(profile.journal(KIND))) return;
  for (const path of Object.values(waiting(profile))) rmSync(path, { force: true });
}

export async function commitSettings(profile: Profile, pair: SettingsPair, step: CommitStep): Promise<void> {
  if (!holds(profile.config, pair.expectedConfig) || !holds(profile.credential, pair.expectedCredential)) {
    throw new Refusal("settings_changed");
  }
  const next = waiting(profile);
  writeFlushed(next.config, pair.config);
  writeFlushed(next.credential, pair.credential);
  flushDirectory(profile.home);
  await step("before-journal");
  writeJournal(profile, KIND, randomUUID(), { revision: readRevision(profile) + 1 });
  await step("after-journal");
  await finishSettings(profile, step);
}

/** Goes on with a commit whose journal lies there; what was done before is not done again. */
export async function finishSettings(profile: Profile, step: CommitStep): Promise<void> {
  const journal = readJournal(profile, KIND);
  if (!journal) return;
  const next = waiting(profile);
  keepReplacedCredential(profile, next.credential);
  if (exists(next.config)) renameSync(next.config, profile.config);
  flushDirectory(profile.home);
  await step("between-renames");
  if (exists(next.credential)) renameSync(next.credential, profile.credential);
  flushDirectory(profile.userData);
  const { revision } = journal.notes;
  raiseRevision(profile, typeof revision === "number" ? revision : undefined);
  const config = readOptional(profile.config);
  if (config) replaceFile(profile.lastConfig, config);
  await step("before-end");
  removeJournal(profile, KIND);
}

/**
 * An imported profile's credential replaces the user's own, which stays as a backup. Once the new text has taken its
 * place, there is nothing left to keep.
 */
function keepReplacedCredential(profile: Profile, next: string): void {
  const replaced = readOptional(profile.credential);
  const { configAuthority, importTransactionId } =
    parseObject(readOptional(next)?.toString("utf8") ?? "") ?? {};
  if (!replaced || configAuthority !== "profile") return;
  if (typeof importTransactionId !== "string" || !TRANSACTION_ID.test(importTransactionId)) return;
  // A new key for the same import replaces nothing but the old one.
  if (parseObject(replaced.toString("utf8"))?.importTransactionId === importTransactionId) return;
  const backup = join(profile.userData, `desktop-credential.import-backup.${importTransactionId}.json`);
  if (!exists(backup)) replaceFile(backup, replaced);
}
