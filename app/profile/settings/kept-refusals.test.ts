import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DesktopProfiles } from "../../core/profile-paths.ts";
import { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { CredentialStore } from "../credential/credential-store.ts";
import { KeptRefusals, type KeptRefusalsDeps } from "./kept-refusals.ts";
import type { SettingsChange } from "./settings-transaction.ts";
import { UnansweredSetupFile } from "./unanswered-setup.ts";

vi.mock("node:fs/promises", async (load) => {
  const files = await load<typeof import("node:fs/promises")>();
  return { ...files, readFile: vi.fn(files.readFile) };
});

const DAMAGED = "[llm]\nprovider = 'new'\n[privacy]\ndisable_network_observability = True\n";
const RESTORED = "# the last good one\n[llm]\n";
const REFUSING = `${RESTORED}\n[privacy]\ndisable_network_observability = true\n`;
const CREDENTIAL = '{"provider":"openai"}';
const IMPORTED = `{"provider":"openai","configAuthority":"profile","importTransactionId":"0b0e6f3e-6f5b-4b52-9d0a-2b6f2f9d7a11"}`;

let profiles: DesktopProfiles;
const commitSettingsPair = vi.fn();
const applyDesktopSettingsPair = vi.fn();
beforeEach(() => {
  profiles = new DesktopProfiles({ userDataDir: mkdtempSync(join(tmpdir(), "refusals-")) });
  mkdirSync(profiles.home);
  writeFileSync(profiles.configPath, DAMAGED);
  commitSettingsPair.mockReset().mockResolvedValue({ outcome: "ready" });
  applyDesktopSettingsPair.mockReset();
});
afterEach(() => rmSync(profiles.userDataDir, { recursive: true }));

/** As another process would: all that it knows lies on the disk. */
const refusals = () => {
  const transaction = {
    applyDesktopSettingsPair,
    commitSettingsPair,
    preflightDesktopConfigWrite: async () => ({}),
  };
  return new KeptRefusals({
    profiles,
    locale: { current: "en" },
    writers: new DesktopWriterAdmission(),
    credentials: new CredentialStore({ profiles } as never),
    transaction,
    unansweredSetup: new UnansweredSetupFile(profiles),
  } as unknown as KeptRefusalsDeps);
};

async function restore(config: string | null): Promise<void> {
  await refusals().noteThoseOfConfig();
  if (config === null) rmSync(profiles.configPath);
  else writeFileSync(profiles.configPath, config);
  expect(await refusals().areDue()).toBe(true);
  await refusals().carryOver();
  expect(await refusals().areDue()).toBe(false);
}

test.each([null, '{"provider":'])("beside the credential %j, the file is replaced", async (credential) => {
  if (credential) writeFileSync(profiles.credentialPath, credential);
  await restore(RESTORED);
  expect(readFileSync(profiles.configPath, "utf8")).toBe(REFUSING);
  expect(readFileSync(join(profiles.stateDir, "config.toml.last"), "utf8")).toBe(REFUSING);
  expect(commitSettingsPair).not.toHaveBeenCalled();
});

test("a program that has the file for a moment doesn't keep it from being noted", async () => {
  vi.mocked(readFile).mockRejectedValueOnce(Object.assign(new Error("held"), { code: "EBUSY" }));
  await restore(RESTORED);
  expect(readFileSync(profiles.configPath, "utf8")).toBe(REFUSING);
});

test("a credential that can be read stays as it is", async () => {
  writeFileSync(profiles.credentialPath, CREDENTIAL);
  await restore(RESTORED);
  expect(commitSettingsPair.mock.calls[0]?.[2]).toEqual({
    expected_config: RESTORED,
    config: REFUSING,
    expected_credential: CREDENTIAL,
    credential: CREDENTIAL,
  });
});

test("a profile without a file gets one from its credential, or from the set-up", async () => {
  await restore(null);
  expect(await new UnansweredSetupFile(profiles).read()).toEqual({ refusals: ["network_reporting"] });

  writeFileSync(profiles.configPath, DAMAGED);
  writeFileSync(profiles.credentialPath, IMPORTED);
  await restore(null);
  const change: SettingsChange = applyDesktopSettingsPair.mock.calls[0]?.[1];
  expect(change.prepare(null)).toMatchObject({
    credential: { configAuthority: "generated", disableNetworkObservability: true },
    refusals: ["network_reporting"],
  });
});

test("what the new file refuses anyway costs no commit, and a failed one is tried again", async () => {
  await refusals().noteThoseOfConfig();
  writeFileSync(profiles.configPath, REFUSING);
  expect(await refusals().areDue()).toBe(false);

  writeFileSync(profiles.credentialPath, CREDENTIAL);
  commitSettingsPair.mockResolvedValueOnce({ outcome: "recovery_required", stable_code: "disk_full" });
  await expect(restore(RESTORED)).rejects.toThrow("disk_full");
  expect(existsSync(join(profiles.userDataDir, "desktop-kept-refusals.json"))).toBe(true);
});
