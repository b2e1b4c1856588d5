/*
 * Runs the installed launcher as a separate process against a throwaway profile and checks on the
 * disk whose home it ends up with. Before each test the profile is filled with files that say
 * "mine" and an older home with files that say "theirs", so one look at the workspace tells
 * whether an import took place. Some tests plant a fault that kills the import at a named step,
 * then run recovery and verify as a later start would. The runtime is shared by all tests, while
 * the profile and the old home are made anew for each.
 */
import { spawnSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { finished, installTestRuntime, TestProfile } from "../testing.ts";

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
let profile: TestProfile;
let old: string;

beforeAll(async () => {
  runtime = await installTestRuntime();
});
afterAll(() => runtime.remove());
beforeEach(() => {
  profile = new TestProfile(runtime.launcher, "mine = 1\n");
  writeFileSync(join(profile.home, "workspace", "mine.txt"), "mine");
  mkdirSync(join(profile.home, "desktop-account"), { mode: 0o700 });
  writeFileSync(join(profile.home, "desktop-account", "key"), "mine", { mode: 0o600 });
  // Nested one folder deeper, so that the check for leftovers named `.pellowmarsh…` directly in
  // the user-data folder doesn't meet the old home.
  old = join(profile.userData, "old", ".pellowmarsh");
  mkdirSync(join(old, "workspace"), { recursive: true });
  mkdirSync(join(old, "state", "sessions"), { recursive: true });
  // The account of the old installation may be another user's.
  mkdirSync(join(old, "desktop-account"));
  writeFileSync(join(old, "desktop-account", "key"), "theirs");
  writeFileSync(join(old, "state", "sessions", "1.json"), "{}");
  writeFileSync(join(old, "workspace", "theirs.txt"), "theirs");
  const llm = '[llm]\nprovider = "anthropic"\napi_key_env = "ANTHROPIC_API_KEY"\n';
  // An absolute path into the old home: copied unchanged, it would make the new profile work in
  // the old installation's folder.
  writeFileSync(join(old, "config.toml"), `workspace_dir = "${old}/workspace"\n${llm}`);
});
afterEach(() => profile.remove());

/**
 * Answers the exit code or signal together with the parsed report. A killed command may have
 * printed nothing, which gives a null report instead of a parse error.
 */
async function migrate(...options: string[]) {
  const words = ["migrate", "pellowmarsh", "--source", old, "--kind", "cli-home", ...options, "--json"];
  const { output, ...end } = await finished(profile.run(words));
  return { ...end, report: output ? JSON.parse(output) : null };
}

/**
 * The confirmation has to repeat the target's home exactly, or the import is refused as if neither
 * option were there.
 */
const replace = () => migrate("--apply", "--replace-target", "--confirm-replace-target", profile.home);

async function verify(...options: string[]) {
  const identity = ["--source", old, "--target", profile.home, "--source-kind", "cli-home"];
  const words = ["migrate", "verify-pellowmarsh-import", ...identity, ...options, "--json"];
  return JSON.parse((await finished(profile.run(words))).output);
}

/** Whose data the profile holds: never some of both. */
function holder() {
  // Gives "mine", "theirs", "mine and theirs" for a mixed home, or an empty string when neither
  // file exists, so one comparison also catches a half-done replacement.
  const files = ["mine", "theirs"].filter((name) =>
    existsSync(join(profile.home, "workspace", `${name}.txt`)),
  );
  return files.join(" and ");
}

test("takes over a whole home, keeps the old one, and leaves the source alone", async () => {
  expect((await migrate("--inspect-candidate")).report.candidate).toMatchObject({
    session_count: 1,
    previously_imported: false,
  });
  const errorsOf = ({ report }: Awaited<ReturnType<typeof migrate>>) =>
    report.items.filter(({ status }: { status: string }) => status === "error");
  const preview = await migrate();
  // The list must match in length too: the data in the target is the one and only obstacle, and it
  // makes even a preview exit with 1.
  expect([preview.code, errorsOf(preview)]).toMatchObject([1, [{ kind: "preflight/target" }]]);
  expect(errorsOf(await migrate("--apply"))).toHaveLength(1);
  expect([holder(), (await verify()).outcome]).toEqual(["mine", "not_found"]);

  const before = readdirSync(old, { recursive: true });
  const { code, report } = await replace();
  expect([code, holder(), readdirSync(old, { recursive: true })]).toEqual([0, "theirs", before]);
  expect(profile.read(profile.config)).toContain(`workspace_dir = "${profile.home}/workspace"`);
  // The last part of output_dir is the transaction id, which also names the backup folder and the
  // receipt.
  const id = report.output_dir.split("/").at(-1);
  const backup = join(profile.userData, "backups", "profile-import", id, "pellowmarsh");
  expect(profile.read(join(backup, "workspace", "mine.txt"))).toBe("mine");
  // The account moved on into the new home, and no second copy of its key stays in the backup.
  expect(existsSync(join(backup, "desktop-account"))).toBe(false);
  expect(await verify()).toMatchObject({
    outcome: "verified",
    transaction_id: id,
    matching_transaction_ids: [id],
    provider_connection: { provider: "anthropic", api_key_env: "ANTHROPIC_API_KEY" },
    report,
  });
  // With its only receipt excluded, the same import is no longer found.
  expect((await verify("--exclude-transaction-id", id)).outcome).toBe("not_found");
});

// The journal is the dividing line: only the kill before it is written leaves the old home in
// place. The three between-moves rows correspond to the three moves for a filled target: old home
// to the backup, new home into place, receipt to its folder.
test.each([
  { step: "before-commit", skip: 0, isCommitted: false },
  { step: "after-journal", skip: 0, isCommitted: true },
  { step: "between-moves", skip: 0, isCommitted: true },
  { step: "between-moves", skip: 1, isCommitted: true },
  { step: "between-moves", skip: 2, isCommitted: true },
  { step: "after-commit", skip: 0, isCommitted: true },
])(
  "killed $step ($skip), the next start finds one home or the other",
  async ({ step, skip, isCommitted }) => {
    profile.control.setFaults([{ id: "kill", at: `migrate apply ${step}`, do: "die", skip }]);
    // Shows that the fault was really reached. An import that ran through would make the checks
    // below pass for the wrong reason.
    expect((await replace()).signal).toBe("SIGKILL");
    // A program may write there before the repair. That must not pass for the new home.
    if (!existsSync(profile.home)) mkdirSync(join(profile.home, "state", "telemetry"), { recursive: true });
    const found = (await profile.recover("inspect")).answer;
    // A kill before the journal leaves no transaction to recover, so the repair runs only where
    // inspection offers it.
    if (found.allowed_actions.includes("recover-transaction")) {
      await profile.recover("recover-transaction", await profile.binding());
    }
    expect(holder()).toBe(isCommitted ? "theirs" : "mine");
    expect((await verify()).outcome).toBe(isCommitted ? "verified" : "not_found");
    // Neither a journal nor a staging folder may remain. The verify just before matters here,
    // since it clears the staging of an import that never committed.
    expect(readdirSync(profile.userData).filter((name) => name.startsWith(".pellowmarsh"))).toEqual([]);
    // Holds on both sides of the commit: the untouched home has this key, and the staged home gets
    // a copy of it. The old installation's "theirs" must not appear.
    expect(profile.read(join(profile.home, "desktop-account", "key"))).toBe("mine");
    // An interrupted import doesn't stand in the way of the next one.
    profile.control.setFaults([]);
    expect((await replace()).code).toBe(0);
  },
);

test("copies a home as it lies on the disk, and names what is no file", async () => {
  const workspace = join(old, "workspace");
  // The byte 0xff never occurs in valid UTF-8, so a copy that passes names through strings would
  // lose this file. It is also read-only.
  const odd = Buffer.concat([Buffer.from(`${workspace}/`), Buffer.from([0xff, 0x2e])]);
  writeFileSync(odd, "odd", { mode: 0o400 });
  spawnSync("mkfifo", [join(workspace, "pipe")]);
  // Seen from the workspace, this leads to `elsewhere` beside the old home. As it leaves the home,
  // its copy must become absolute, while the link `in` stays relative.
  symlinkSync("../../elsewhere", join(workspace, "out"));
  symlinkSync("theirs.txt", join(workspace, "in"));
  const { code, report } = await replace();
  expect(code).toBe(0);
  const skipped = report.items.filter(({ status }: { status: string }) => status === "skipped");
  expect(skipped).toMatchObject([{ kind: "data", source: join(workspace, "pipe") }]);
  const copy = join(profile.home, "workspace");
  // Four entries: theirs.txt, the odd name and the two links. The pipe is left out.
  expect(readdirSync(copy, { encoding: "buffer" })).toHaveLength(4);
  expect(readFileSync(Buffer.concat([Buffer.from(`${copy}/`), odd.subarray(-2)]), "utf8")).toBe("odd");
  const links = ["in", "out"].map((name) => readlinkSync(join(copy, name)));
  // The copy resolves links from the source's real path, so the expected path needs realpathSync
  // where the temporary folder is itself reached through a link.
  expect(links).toEqual(["theirs.txt", join(realpathSync(profile.userData), "old", "elsewhere")]);
});

// An empty file, an object without moves, and a move without a destination.
test.each(["", "{}", '{"moves":[{"from":"/etc"}]}'])(
  "a journal that reads %j brings back the home that was moved away",
  async (text) => {
    profile.control.setFaults([{ id: "kill", at: "migrate apply between-moves", do: "die" }]);
    expect((await replace()).signal).toBe("SIGKILL");
    writeFileSync(join(profile.userData, ".pellowmarsh.profile-replace.json"), text);
    const { answer } = await profile.recover("recover-transaction", await profile.binding());
    expect([answer.stable_code, holder()]).toEqual(["canonical_workspace", "mine"]);
    const kept = readdirSync(join(profile.userData, "backups"));
    // The unreadable journal is set aside among the backups, not deleted, and no longer blocks the
    // next import.
    expect(kept.filter((name) => name.startsWith("damaged-profile-replace"))).toHaveLength(1);
    profile.control.setFaults([]);
    expect((await replace()).code).toBe(0);
  },
);

test("replaces conversations only when that was confirmed, also where no file lies beside them", async () => {
  // Leaves the workspace empty, so that only the session made next can count as data.
  rmSync(join(profile.home, "workspace", "mine.txt"));
  mkdirSync(join(profile.home, "state", "sessions", "mine"), { recursive: true });
  // The three empty patterns accept the planned entries for config.toml, state and workspace. The
  // old desktop-account gets no item.
  expect((await migrate("--apply")).report.items).toMatchObject([{ kind: "preflight/target" }, {}, {}, {}]);
  expect(existsSync(join(profile.home, "state", "sessions", "mine"))).toBe(true);
});

test("imports into a new profile, whose empty home is no data of the user", async () => {
  // The import itself makes the home again, empty, before it takes the lock. An empty home isn't
  // moved to a backup, so the journal lists two moves and no backups folder appears.
  rmSync(profile.home, { recursive: true });
  profile.control.setFaults([{ id: "kill", at: "migrate apply between-moves", do: "die" }]);
  expect((await migrate("--apply")).signal).toBe("SIGKILL");
  await profile.recover("recover-transaction", await profile.binding());
  expect([holder(), (await verify()).outcome]).toEqual(["theirs", "verified"]);
  expect(existsSync(join(profile.userData, "backups"))).toBe(false);
});
