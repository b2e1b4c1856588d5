/*
 * Runs the gateway's recovery commands against a test profile and checks both the JSON answer and
 * the files that stay behind. The runtime is installed once, while every test starts with a new
 * profile that holds the OLD pair at revision 0. Faults set through the profile's control stop a
 * command at a named step, so that the next one meets what a killed command leaves. The binding
 * for apply-settings is taken anew for each commit, because one from an earlier revision is
 * refused.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { finished, freePort, installTestRuntime, TestProfile } from "../testing.ts";

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
let profile: TestProfile;

beforeAll(async () => {
  runtime = await installTestRuntime();
});
afterAll(() => runtime.remove());
beforeEach(() => {
  profile = new TestProfile(runtime.launcher, OLD.config);
  writeFileSync(profile.credential, OLD.credential);
});
afterEach(() => profile.remove());

/**
 * Has to be a version 4 UUID, here with 4b7c and 9a51 as its third and fourth groups:
 * keepReplacedCredential makes no backup under any other form of id.
 */
const IMPORT = "7d3c1f5a-0d6e-4b7c-9a51-0f2b3c4d5e6f";
const OLD = { config: 'answer = "old"\n', credential: '{"provider":"old"}' };
/**
 * The authority `profile` together with the import's id makes the commit keep the replaced
 * credential, which the kill test looks for.
 */
const NEW = {
  config: 'answer = "new"\n',
  credential: `{"provider":"new","configAuthority":"profile","importTransactionId":"${IMPORT}"}`,
};
const PAIR = JSON.stringify({
  expected_config: OLD.config,
  config: NEW.config,
  expected_credential: OLD.credential,
  credential: NEW.credential,
});

function pair() {
  return { config: profile.read(profile.config), credential: profile.read(profile.credential) };
}

async function apply(input = PAIR) {
  return profile.recover("apply-settings", await profile.binding(), input);
}

// The journal decides. Before it, only the two .next texts have been written, and the pair stays
// old. After it, a later command can finish: between the renames the configuration is new and the
// credential still old.
test.each([
  { step: "before-journal", isCommitted: false },
  { step: "after-journal", isCommitted: true },
  { step: "between-renames", isCommitted: true },
  { step: "before-end", isCommitted: true },
])("killed $step, both files are old or both are new", async ({ step, isCommitted }) => {
  profile.control.setFaults([{ id: "kill", at: `recovery apply-settings ${step}`, do: "die" }]);
  expect((await apply()).signal).toBe("SIGKILL");
  const found = (await profile.recover("inspect")).answer;
  if (isCommitted) {
    expect(found).toMatchObject({
      stable_code: "settings_transaction_incomplete",
      allowed_actions: ["recover-settings"],
    });
    expect((await apply()).answer.stable_code).toBe("settings_transaction_incomplete");
    await profile.recover("recover-settings", ["--lock-timeout", "5"]);
  }
  expect(pair()).toEqual(isCommitted ? NEW : OLD);
  // Revision 1 also holds for the kill before the end, where the revision had been raised already:
  // the journal notes the target, 0 + 1, so finishing again writes 1 and not 2.
  const after = (await profile.recover("reconcile")).answer;
  expect(after).toMatchObject({ outcome: "ready", revision: isCommitted ? 1 : 0 });
  const backup = join(profile.userData, `desktop-credential.import-backup.${IMPORT}.json`);
  expect(profile.read(backup)).toBe(isCommitted ? OLD.credential : null);
  const left = [...readdirSync(profile.userData), ...readdirSync(profile.home)];
  expect(left.filter((name) => /\.next|\.tmp|transaction/.test(name))).toEqual([]);
});

test("refuses, and touches nothing, when the settings are not as expected", async () => {
  const stale = await profile.binding();
  // PAIR is JSON within JSON, hence the backslashes. The first match lies in expected_credential,
  // so the credential's comparison fails while the configuration's still succeeds.
  expect((await apply(PAIR.replace('"provider\\":\\"old', '"provider\\":\\"other'))).answer.stable_code).toBe(
    "settings_changed",
  );
  // Turns the new configuration into `answer = ""new"`, which is not TOML and is refused before
  // any file is compared.
  expect((await apply(PAIR.replace('answer = \\"new', 'answer = \\"\\"new'))).answer.stable_code).toBe(
    "settings_invalid",
  );
  expect(pair()).toEqual(OLD);
  expect(await apply()).toMatchObject({ code: 0, answer: { outcome: "ready", revision: 1 } });
  // The old texts don't match any more either, yet the answer is about the binding: it is checked
  // before the settings.
  expect(await profile.recover("apply-settings", stale, PAIR)).toMatchObject({
    code: 2,
    answer: { outcome: "recovery_required", stable_code: "stale_transaction" },
  });
});

test("waits for a gateway that is leaving, and not for one that stays", async () => {
  const gateway = profile.serve(await freePort());
  await profile.control.until("started");
  expect((await apply()).answer.stable_code).toBe("profile_locked");
  expect(pair()).toEqual(OLD);
  // Not awaited yet, so that the command can wait for the lock while the gateway is told to leave.
  const waiting = profile.recover(
    "apply-settings",
    [...(await profile.binding()), "--lock-timeout", "5"],
    PAIR,
  );
  gateway.kill("SIGTERM");
  expect((await waiting).answer.outcome).toBe("ready");
  expect(pair()).toEqual(NEW);
});

test("gives a new profile its first configuration once", async () => {
  const fresh = new TestProfile(runtime.launcher, null);
  const initialize = async () =>
    (
      await fresh.recover(
        "initialize-unconfigured",
        await fresh.binding(),
        JSON.stringify({ config: "a = 1\n" }),
      )
    ).answer;
  expect((await fresh.recover("inspect")).answer).toMatchObject({
    stable_code: "fresh_profile",
    transaction_id: null,
  });
  expect(existsSync(fresh.home)).toBe(false);
  expect(await initialize()).toMatchObject({
    outcome: "ready",
    stable_code: "unconfigured_profile_initialized",
  });
  expect(await initialize()).toMatchObject({
    outcome: "ready",
    stable_code: "canonical_workspace",
    revision: 1,
  });
  expect(fresh.read(fresh.config)).toBe("a = 1\n");
  // As a power cut leaves it.
  writeFileSync(fresh.config, "");
  await fresh.recover("recover-config");
  expect(fresh.read(fresh.config)).toBe("a = 1\n");
  await fresh.remove();
});

/**
 * The members damage, options and check are functions because the list is built when the module
 * loads, before beforeEach has made a profile.
 */
const findings = [
  {
    name: "a damaged configuration",
    damage: () => writeFileSync(profile.config, "answer = "),
    code: "config_damaged",
    repair: "recover-config",
    options: () => [],
    check: () => expect(profile.read(profile.config)).toContain("[llm]"),
  },
  {
    name: "a configuration that a power cut has emptied",
    damage: () => {
      writeFileSync(join(profile.home, "state", "config.toml.last"), NEW.config);
      writeFileSync(profile.config, "");
    },
    code: "config_damaged",
    repair: "recover-config",
    options: () => [],
    check: () => expect(profile.read(profile.config)).toBe(NEW.config),
  },
  {
    name: "an older layout",
    damage: () => mkdirSync(join(profile.home, "state", "workspace")),
    code: "legacy_workspace_pinned",
    repair: "choose-workspace",
    options: () => ["--workspace", join(profile.home, "workspace")],
    check: () => expect(profile.read(profile.config)).toContain(OLD.config),
  },
  {
    name: "an interrupted clean-up",
    // An empty object names no pid, so its writer doesn't count as running, and the inspection
    // offers the repair.
    damage: () => writeFileSync(join(profile.userData, ".pellowmarsh.profile-cleanup.json"), "{}"),
    code: "cleanup_transaction_incomplete",
    repair: "abandon-cleanup",
    options: () => ["--user-data", profile.userData, "--profile-kind", "desktop-primary"],
    check: () => expect(pair()).toEqual(OLD),
  },
  {
    name: "an interrupted replacement of the home",
    damage: () => {
      const [staged, backup] = [join(profile.userData, "staged"), join(profile.userData, "backup")];
      mkdirSync(staged);
      writeFileSync(join(staged, "config.toml"), NEW.config);
      writeFileSync(join(staged, "desktop-layout-v2.json"), "{}");
      // Neither move has been made. The second fills the home again, so the home's existence
      // proves nothing about the first, which counts as open because the backup is not there.
      // Paths outside the user-data directory would make the journal count as damaged.
      const moves = [
        { from: profile.home, to: backup },
        { from: staged, to: profile.home },
      ];
      writeFileSync(join(profile.userData, ".pellowmarsh.profile-replace.json"), JSON.stringify({ moves }));
    },
    code: "profile_transaction_incomplete",
    repair: "recover-transaction",
    options: () => [],
    check: () => {
      expect(profile.read(profile.config)).toBe(NEW.config);
      expect(profile.read(join(profile.userData, "backup", "config.toml"))).toBe(OLD.config);
    },
  },
];

test.each(findings)("repairs $name", async ({ damage, code, repair, options, check }) => {
  damage();
  const found = (await profile.recover("inspect")).answer;
  expect(found).toMatchObject({ outcome: "attention", stable_code: code, allowed_actions: [repair] });
  const repaired = (await profile.recover(repair, [...(await profile.binding()), ...options()])).answer;
  expect(repaired).toMatchObject({ outcome: "ready", stable_code: "canonical_workspace" });
  check();
});

test("a configuration that was emptied on purpose stays so", async () => {
  writeFileSync(join(profile.home, "state", "config.toml.last"), NEW.config);
  // One byte is enough to differ from the empty file of a power cut. The last good text differs
  // too, so a needless restore would show.
  writeFileSync(profile.config, "\n");
  expect((await profile.recover("inspect")).answer.stable_code).toBe("canonical_workspace");
  await profile.recover("recover-config");
  expect(profile.read(profile.config)).toBe("\n");
});

test("a journal of a living writer is left alone", async () => {
  profile.control.setFaults([{ id: "slow", at: "recovery apply-settings after-journal", do: "hang" }]);
  const child = profile.run(
    ["recovery", "apply-settings", "--home", profile.home, ...(await profile.binding())],
    PAIR,
  );
  await profile.control.until("fault");
  expect((await profile.recover("inspect")).answer.stable_code).toBe("profile_operation_running");
  // Listens before the kill, so that the exit can't be missed.
  const end = finished(child);
  child.kill("SIGKILL");
  await end;
  // The journal is unchanged; only its pid no longer has the start identity noted there.
  expect((await profile.recover("inspect")).answer.stable_code).toBe("settings_transaction_incomplete");
});
