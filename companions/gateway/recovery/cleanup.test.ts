/*
 * Checks the clean-up commands from outside: it runs them as processes against a real profile on
 * disk, then compares the report they print with what is left in the folders. Most tests first
 * take a listing, turn it into the options that bind a deletion to it, and apply that. In between
 * they kill the process, change the disk or withhold permissions. The runtime is shared by all
 * tests, while each test gets its own profile, which the helpers read when they are called.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { finished, installTestRuntime, TestProfile } from "../testing.ts";
import { type CleanupMode, type CleanupReport, listCleanup } from "./cleanup-inventory.ts";

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
let profile: TestProfile;

beforeAll(async () => {
  runtime = await installTestRuntime();
});
afterAll(() => runtime.remove());
// The logs go with the profile; the backups are in no mode's list except as part of the whole
// user-data folder, so they show whether a deletion went too far.
beforeEach(() => {
  profile = new TestProfile(runtime.launcher);
  writeFileSync(profile.credential, '{"provider":"mine"}');
  mkdirSync(join(profile.userData, "logs"));
  mkdirSync(join(profile.userData, "backups"));
});
afterEach(() => profile.remove());

const place = (mode: CleanupMode) => [
  ...["--user-data", profile.userData],
  ...["--mode", mode, "--profile-kind", "primary", "--json"],
];

/**
 * A killed process may print nothing, which gives a null report instead of a parse error; `signal`
 * then tells how it ended.
 */
async function run(command: string, mode: CleanupMode, options: readonly string[] = [], input = "") {
  const { code, signal, output } = await finished(
    profile.run(["recovery", command, ...place(mode), ...options], input),
  );
  return { code, signal, report: (output ? JSON.parse(output) : null) as CleanupReport | null };
}

const listed = async (mode: CleanupMode) => (await run("cleanup-inspect", mode)).report;

/**
 * Without a report this yields an empty id and the revision "undefined", which match no listing,
 * so the command would refuse.
 */
const bindingOf = (report: CleanupReport | null) => [
  ...["--confirm-user-data", profile.userData],
  ...["--transaction-id", report?.transaction_id ?? "", "--expected-revision", `${report?.revision}`],
];

const aside = () => readdirSync(profile.userData).filter((name) => name.startsWith(".deleted-"));

// Deleting the profile finds three items here: credential, home and logs. Strikes 1 to 3 precede
// the renames and 4 to 6 the removals, so skipping 3 dies at strike 4, with everything renamed and
// nothing removed. A reset renames nothing, so skipping 1 dies just after the credential is
// removed.
test.each([
  { mode: "reset-current-settings", step: 1 },
  // Killed when some of it has another name already, when all of it has, and when the keys are gone.
  { mode: "delete-current-profile", step: 1 },
  { mode: "delete-current-profile", step: 3 },
  { mode: "delete-current-profile", step: 4 },
] as const)("$mode, killed at step $step, leaves a profile that opens and can be deleted", async (row) => {
  const { mode, step } = row;
  const at = "recovery cleanup-apply halfway";
  profile.control.setFaults([{ id: "kill", at, do: "die", skip: step, times: 1 }]);
  const killed = await run("cleanup-apply", mode, bindingOf(await listed(mode)));
  expect(killed.signal).toBe("SIGKILL");
  // The keys are the first to go.
  expect(existsSync(profile.credential)).toBe(false);

  // The journal is written before the first change and removed after the last, so a killed run
  // leaves it behind, and it must be abandoned before a new listing can be ready.
  const { answer } = await profile.recover("inspect");
  expect(answer.stable_code).toBe("cleanup_transaction_incomplete");
  const binding = ["--transaction-id", answer.transaction_id, "--expected-revision", `${answer.revision}`];
  expect((await profile.recover("abandon-cleanup", binding)).answer.outcome).toBe("ready");
  // The listing is taken anew because the transaction id covers which items exist and their
  // inodes, and the killed run has changed both.
  const again = await run("cleanup-apply", mode, bindingOf(await listed(mode)));
  expect(again.report).toMatchObject({ outcome: "complete", mode });
  expect([existsSync(profile.config), aside()]).toEqual([false, []]);
  expect(existsSync(join(profile.userData, "backups"))).toBe(true);
});

test("deletes nothing for a listing that no longer holds", async () => {
  const report = await listed("delete-current-profile");
  // The new folder has the same path but another inode, so the transaction id differs although the
  // names are equal.
  renameSync(profile.home, `${profile.home}-old`);
  mkdirSync(profile.home);
  const refused = await run("cleanup-apply", "delete-current-profile", bindingOf(report));
  expect(refused).toMatchObject({
    code: 2,
    report: { outcome: "blocked", stable_code: "stale_transaction" },
  });
  expect(existsSync(profile.credential)).toBe(true);
});

// Root is skipped because permission bits do not stop it: mode 0o500 keeps others from removing
// the file inside.
test.skipIf(process.getuid?.() === 0)("what cannot go keeps nothing beside it", async () => {
  const stuck = join(profile.home, "stuck");
  mkdirSync(stuck);
  writeFileSync(join(stuck, "file"), "");
  chmodSync(stuck, 0o500);
  const { report } = await run(
    "cleanup-apply",
    "delete-current-profile",
    bindingOf(await listed("delete-current-profile")),
  );
  expect(report?.outcome).toBe("partial");
  const [left = ""] = aside();
  expect(report?.items).toContainEqual(
    expect.objectContaining({ path: join(profile.userData, left), exists: true }),
  );
  expect(readdirSync(join(profile.userData, left), { recursive: true })).toEqual(["stuck", "stuck/file"]);
  // Gives back write permission, so that the folder can be removed after the test.
  chmodSync(join(profile.userData, left, "stuck"), 0o700);
});

/**
 * The transaction id and revision are mere fillers, since this path compares only fingerprints.
 * The approval comes without its line end, so that each test decides whether it is whole.
 */
async function afterExit() {
  const report = await listed("delete-all-user-data");
  const fingerprint = report?.scope_fingerprint ?? "";
  const approval = JSON.stringify({ schema_version: 1, scope_fingerprint: fingerprint, items: [] });
  const options = [
    ...["--after-parent-exit", "--transaction-id", "post-exit-reinspect", "--expected-revision", "0"],
    ...["--expected-scope-fingerprint", fingerprint, "--confirm-user-data", profile.userData],
  ];
  const apply = (input: string) => run("cleanup-apply", "delete-all-user-data", options, input);
  return { apply, approval, fingerprint };
}

test.skipIf(process.getuid?.() === 0)("the next start learns that not everything could go", async () => {
  const stuck = join(profile.home, "stuck");
  mkdirSync(stuck);
  writeFileSync(join(stuck, "file"), "");
  chmodSync(stuck, 0o500);
  const { apply, approval } = await afterExit();
  expect((await apply(`${approval}\n`)).report?.outcome).toBe("partial");
  // The old path works again because the rest has been moved back under its former name.
  chmodSync(stuck, 0o700);
  expect(readdirSync(profile.userData).sort()).toEqual(["desktop-activation", "pellowmarsh"]);
  expect(readdirSync(join(profile.userData, "desktop-activation"))).toEqual(["deleting.now"]);
  mkdirSync(profile.control.path, { recursive: true });
});

test("deletes everything after the application's end, and only what was approved whole", async () => {
  const { apply, approval, fingerprint } = await afterExit();
  // Without a line end, the approval counts as cut off, even though its JSON is complete.
  expect((await apply(approval)).report?.stable_code).toBe("approval_incomplete");
  expect((await apply(`${approval.replace(fingerprint, "0".repeat(64))}\n`)).report?.outcome).toBe("blocked");
  expect(existsSync(profile.credential)).toBe(true);
  expect((await apply(`${approval}\n`)).report?.outcome).toBe("complete");
  const beside = readdirSync(dirname(profile.userData));
  expect(beside.filter((name) => name.includes(basename(profile.userData)))).toEqual([]);
  mkdirSync(profile.control.path, { recursive: true });
});

test("deletes nothing where the data lies elsewhere, or is not the application's alone", async () => {
  // The child process takes its home directory from HOME, and the relative path to it, "backups",
  // does not begin with "..", so it lies inside the user data.
  profile.environment = { HOME: join(profile.userData, "backups") };
  expect((await listed("delete-all-user-data"))?.stable_code).toBe("user_data_holds_home");
  expect(listCleanup("/", "delete-all-user-data").stable_code).toBe("user_data_holds_home");
  profile.environment = {};
  const journal = join(profile.userData, ".pellowmarsh.profile-replace.json");
  writeFileSync(journal, "{}");
  expect((await listed("reset-current-settings"))?.stable_code).toBe("profile_transaction_incomplete");
  expect((await listed("delete-all-user-data"))?.outcome).toBe("ready");
  // The journal has to go, or the reset at the end would still be blocked by it.
  renameSync(journal, join(profile.userData, "backups", "journal"));

  renameSync(profile.home, `${profile.home}-elsewhere`);
  symlinkSync(`${profile.home}-elsewhere`, profile.home);
  expect((await listed("delete-current-profile"))?.stable_code).toBe("profile_linked");
  // A reset deletes single files and no folder, so a linked home does not stop it.
  expect((await listed("reset-current-settings"))?.outcome).toBe("ready");
});
