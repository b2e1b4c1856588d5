/**
 * `recovery <command> … --json`: reads its options and input, holds the profile's lock while it changes files, and
 * answers with one document.
 */
import { text } from "node:stream/consumers";
import { parseArgs } from "node:util";
import type { Control } from "../../common/control.ts";
import { makePrivateDirectory } from "../../common/files.ts";
import { Profile } from "../profile.ts";
import { ProfileLock } from "../profile-lock.ts";
import { inspect } from "./inspection.ts";
import { openJournals } from "./journal.ts";
import { MANUAL_ACTIONS, type RecoveryAnswer, Refusal } from "./protocol.ts";
import {
  abandonCleanup,
  chooseWorkspace,
  completeLayout,
  finishReplacement,
  initializeProfile,
  restoreConfig,
} from "./repairs.ts";
import { raiseRevision } from "./revision.ts";
import {
  commitSettings,
  finishSettings,
  forgetAbandonedSettings,
  parseSettingsPair,
} from "./settings-commit.ts";

/**
 * Holds the texts as they came from the command line. Only the home is checked here; the other
 * values are compared or converted where a command uses them.
 */
interface Options {
  readonly home: string;
  readonly transactionId?: string | undefined;
  readonly expectedRevision?: string | undefined;
  readonly workspace?: string | undefined;
  readonly lockTimeout?: string | undefined;
}

interface Command {
  /** The finding that this command ends. With any other open journal, the command is refused. */
  readonly resolves?: string;
  /** Whether the caller must name the state that it prepared the command against. */
  readonly isBound?: boolean;
  /**
   * Standard input is read to its end before the lock is taken, so waiting for the caller never
   * holds the profile. Without this flag, the command gets an empty text.
   */
  readonly readsInput?: boolean;
  /** Changes the profile. A text that it returns becomes the answer's stable code, in place of the inspection's. */
  run(work: Work): unknown;
}

interface Work {
  readonly profile: Profile;
  readonly options: Options;
  readonly input: string;
  /**
   * Passes a named point inside the command to the control, which can strike there, between two
   * changes of files.
   */
  step(name: string): Promise<unknown>;
}

const COMMANDS: Readonly<Record<string, Command>> = {
  "initialize-unconfigured": {
    isBound: true,
    readsInput: true,
    // A false result becomes undefined, so the answer then keeps the code of the inspection.
    run: ({ profile, input }) =>
      initializeProfile(profile, input) ? "unconfigured_profile_initialized" : undefined,
  },
  "apply-settings": {
    isBound: true,
    readsInput: true,
    run: ({ profile, input, step }) => commitSettings(profile, parseSettingsPair(input), step),
  },
  "recover-settings": {
    resolves: "settings_transaction_incomplete",
    run: ({ profile, step }) => finishSettings(profile, step),
  },
  "recover-config": { run: ({ profile }) => restoreConfig(profile) },
  reconcile: {
    // The revision rises only when completeLayout reports a change. Otherwise a caller that
    // prepared a command against the present revision would be refused as stale for nothing.
    run({ profile }) {
      if (completeLayout(profile)) raiseRevision(profile);
    },
  },
  "choose-workspace": {
    isBound: true,
    run: ({ profile, options }) => chooseWorkspace(profile, options.workspace ?? ""),
  },
  "recover-transaction": {
    resolves: "profile_transaction_incomplete",
    isBound: true,
    run: ({ profile, step }) => finishReplacement(profile, step),
  },
  "abandon-cleanup": {
    resolves: "cleanup_transaction_incomplete",
    isBound: true,
    run: ({ profile }) => abandonCleanup(profile),
  },
};

/**
 * parseArgs is strict by default, so an unknown option or a stray word throws. The values of
 * --profile-kind and --user-data are accepted but not passed on.
 */
function parseOptions(words: readonly string[]): Options {
  const text = { type: "string" } as const;
  const { values } = parseArgs({
    args: [...words],
    options: {
      home: text,
      json: { type: "boolean" },
      "transaction-id": text,
      "expected-revision": text,
      "lock-timeout": text,
      "profile-kind": text,
      "user-data": text,
      workspace: text,
    },
  });
  if (!values.home) throw new Error("--home is missing.");
  return {
    home: values.home,
    transactionId: values["transaction-id"],
    expectedRevision: values["expected-revision"],
    workspace: values.workspace,
    lockTimeout: values["lock-timeout"],
  };
}

/** Refuses a command that was prepared against another state of the profile, or would build on a half-made one. */
function admit(profile: Profile, { resolves, isBound }: Command, options: Options): void {
  const state = inspect(profile);
  // The inspection's code then describes the first open journal, and only the command that
  // resolves this very code goes on. With open settings, recover-settings passes, while reconcile
  // is refused with settings_transaction_incomplete. A running operation has a code that no
  // command resolves.
  if (openJournals(profile).length > 0 && state.stable_code !== resolves)
    throw new Refusal(state.stable_code);
  if (!isBound) return;
  // A missing id matches a null one, as a fresh profile has. The revision has no such default: at
  // revision 7 only the text "7" passes, and a caller that leaves the option out is refused.
  const isSame =
    (options.transactionId ?? "") === (state.transaction_id ?? "") &&
    options.expectedRevision === String(state.revision);
  if (!isSame) throw new Refusal("stale_transaction");
}

/**
 * The state is checked under the lock, so no other holder of it can change the profile between the
 * check and the command. The lock is released also when the command throws.
 */
async function change(command: Command, work: Work): Promise<RecoveryAnswer> {
  const { profile, options } = work;
  // The lock is named after the home's real path, which is known only once the home exists.
  makePrivateDirectory(profile.home);
  // The option is multiplied by 1,000, so "2" becomes 2000; without the option the timeout is 0.
  const lock = await ProfileLock.take(profile.fingerprint, Number(options.lockTimeout ?? 0) * 1_000);
  if (!lock) throw new Refusal("profile_locked");
  try {
    admit(profile, command, options);
    // Comes after the admission, so a refused command doesn't get this far.
    forgetAbandonedSettings(profile);
    const code = await command.run(work);
    // Inspected again after the command has ended, so that revision, candidates and transaction id
    // describe what it left behind.
    const answer = inspect(profile);
    return typeof code === "string" ? { ...answer, stable_code: code } : answer;
  } finally {
    await lock.release();
  }
}

/**
 * The new inspection gives a caller that was refused as stale the id and revision for its next
 * try. The refusal's fields come later and replace the inspected ones, but without a message an
 * inspected detail stays.
 */
function refused(profile: Profile, { code, message }: Refusal): RecoveryAnswer {
  return {
    ...inspect(profile),
    outcome: "recovery_required",
    stable_code: code,
    allowed_actions: MANUAL_ACTIONS,
    ...(message ? { detail: message } : {}),
  };
}

/** Runs one command; answers the exit status. */
export async function runRecovery(words: readonly string[], control: Control): Promise<number> {
  const [name = "", ...rest] = words;
  // Asks for an own property, because a name such as "toString" would otherwise find a method that
  // every object inherits.
  const command = Object.hasOwn(COMMANDS, name) ? COMMANDS[name] : undefined;
  if (!command && name !== "inspect") throw new Error(`unknown recovery command "${name}"`);
  const options = parseOptions(rest);
  const profile = new Profile(options.home);
  const fault = await control.strike(name, ["refuse", "garbage", "flood", "cut"]);
  const input = command?.readsInput ? await text(process.stdin) : "";
  control.chatter(`recovery ${name}`);
  let answer: RecoveryAnswer;
  try {
    // Thrown inside the try block, so that a struck refusal takes the same way to the caller as a
    // real one.
    if (fault?.do === "refuse") throw new Refusal(String(fault.code ?? "refused"));
    const step = (point: string) => control.strike(`${name} ${point}`);
    answer = command ? await change(command, { profile, options, input, step }) : inspect(profile);
  } catch (error) {
    // Only a refusal becomes an answer. Any other error goes on to the caller of this function,
    // and no document is written.
    if (!(error instanceof Refusal)) throw error;
    answer = refused(profile, error);
  }
  control.note("recovery", { command: name, outcome: answer.outcome, code: answer.stable_code });
  const document = JSON.stringify(answer);
  // JSON allows blanks before a value, so the document after these 3 MiB can still be parsed.
  if (fault?.do === "flood") process.stdout.write(" ".repeat(3 * 1024 * 1024));
  if (fault?.do === "garbage") process.stdout.write("not a document");
  else process.stdout.write(fault?.do === "cut" ? document.slice(0, document.length / 2) : document);
  // The outcomes "ready" and "attention" both give 0. A cut document gives 2, whatever its outcome
  // was.
  return answer.outcome === "recovery_required" || fault?.do === "cut" ? 2 : 0;
}
