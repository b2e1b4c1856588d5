/*
 * Runs the consolidation commands against real files: one older profile with a credential and a
 * configuration, next to a primary profile that has only a privacy setting. Two runs are killed at
 * different points, a third one finishes, and later ones must only repeat its answer. Each step
 * starts from the files that the step before it left, so their order can't be changed.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { parseConfig } from "../configuration.ts";
import { finished, installTestRuntime, TestProfile } from "../testing.ts";

/**
 * Has the form of a version 4 UUID; a folder with another kind of name isn't taken for a profile.
 */
const LEGACY = "11111111-2222-4333-8444-555555555555";

test("archives older profiles once, and offers their credential until it is acknowledged", async () => {
  const runtime = await installTestRuntime();
  const profile = new TestProfile(runtime.launcher, "[privacy]\ndisable_network_observability = true\n");
  // Rejects when the output isn't a JSON document, an empty output included.
  const run = async (command: string, ...options: string[]) => {
    const words = [
      "recovery",
      command,
      "--user-data",
      profile.userData,
      "--primary-home",
      profile.home,
      "--json",
    ];
    const { code, output } = await finished(profile.run([...words, ...options]));
    return { code, result: JSON.parse(output) };
  };
  try {
    const legacy = join(profile.userData, "recovery-profiles", LEGACY);
    mkdirSync(join(legacy, "pellowmarsh"), { recursive: true });
    writeFileSync(join(legacy, "desktop-credential.json"), '{"provider":"old"}');
    const llm = '[llm]\nprovider = "old"\n';
    // The workspace lies inside the older home, so this line must be missing from the
    // configuration that is taken over.
    writeFileSync(
      join(legacy, "pellowmarsh", "config.toml"),
      `workspace_dir = "${legacy}/pellowmarsh/work"\n${llm}`,
    );
    // Read before the first run, because the consolidation replaces this file.
    const own = profile.read(profile.config);

    // Killed at any point, the next run goes on with it.
    for (const step of ["before-receipt", "after-receipt"]) {
      // The first run dies when the folder has been moved but no configuration taken over, the
      // second one when the receipt is written but the marker still exists.
      profile.control.setFaults([{ id: step, at: `recovery consolidate-profiles ${step}`, do: "die" }]);
      await expect(run("consolidate-profiles")).rejects.toThrow();
    }
    profile.control.setFaults([]);
    // No folder is waiting any more, only the marker. The run still answers "consolidated",
    // because it describes what lies in the archive.
    const { code, result } = await run("consolidate-profiles");
    expect({ code, result }).toMatchObject({
      code: 0,
      result: {
        outcome: "consolidated",
        credential_adoption_status: "pending",
        consumed_recovery_ids: [LEGACY],
        configuration_source_credential_size: 18,
      },
    });
    expect(profile.read(result.configuration_source_credential_path)).toBe('{"provider":"old"}');
    expect(readdirSync(dirname(legacy))).toEqual([]);
    // The configuration that the key belongs to comes along, and the one that it replaces is kept.
    expect(parseConfig(profile.read(profile.config) ?? "")).toEqual({
      llm: { provider: "old" },
      privacy: { disable_network_observability: true },
    });
    expect(profile.read(join(result.backup_path, "replaced-config.toml"))).toBe(own);

    // Now the marker is gone too, so the answer comes from the receipt and differs only in its
    // outcome.
    expect(await run("consolidate-profiles")).toEqual({ code: 0, result: { ...result, outcome: "noop" } });
    const transaction = result.backup_path.split("/").at(-1);
    const acknowledged = { ...result, outcome: "noop", credential_adoption_status: "complete" };
    expect((await run("acknowledge-profile-credential", "--transaction-id", transaction)).result).toEqual(
      acknowledged,
    );
    expect((await run("consolidate-profiles")).result).toEqual(acknowledged);
    // Acknowledging changes the status in the receipt but not its outcome; "noop" appears only in
    // answers.
    expect(JSON.parse(profile.read(result.receipt_path) ?? "")).toMatchObject({
      outcome: "consolidated",
      transaction_id: transaction,
    });
  } finally {
    await profile.remove();
    runtime.remove();
  }
});
