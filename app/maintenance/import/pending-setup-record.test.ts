import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DesktopProfiles } from "../../core/profile-paths.ts";
import { type MigrationSetupRecord, MigrationSetupRecords } from "./pending-setup-record.ts";

let userData: string;
let path: string;
let record: MigrationSetupRecord;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), "records-"));
  path = join(userData, "migration-provider-setup.json");
  record = {
    version: 1,
    phase: "needs-setup",
    source: "/old",
    sourceKind: "cli-home",
    target: join(userData, "pellowmarsh"),
    knownReceiptIds: [],
    committedTransactionId: "11111111-2222-4333-8444-55555555abcd",
    credentialBackupPath: "",
    provider: "anthropic",
    model: "",
    baseUrl: "",
    apiKeyEnv: "",
    apiKey: "",
  };
});
afterEach(() => rmSync(userData, { recursive: true }));

const records = () => new MigrationSetupRecords({ profiles: new DesktopProfiles({ userDataDir: userData }) });

test("keeps what an import has left, and never a key", async () => {
  const previous = { ...record, provider: "openai" };
  await records().persistPendingMigrationProviderSetup({ ...record, apiKey: "sk-secret", previous });
  expect(readFileSync(path, "utf8")).not.toContain("sk-secret");
  expect(statSync(path).mode & 0o777).toBe(0o600);
  const read = records();
  expect(await read.readPendingMigrationProviderSetup()).toEqual({ ...record, previous });
  expect(await read.loadPendingMigrationProviderSetup()).toMatchObject({ provider: "anthropic", apiKey: "" });
  await read.clearPendingMigrationProviderSetup();
  await read.clearPendingMigrationProviderSetup();
  expect(await read.readPendingMigrationProviderSetup()).toBeNull();
});

test("misses no key where the installation named no provider and one is saved", async () => {
  const isMissing = async (provider: string) => {
    writeFileSync(path, JSON.stringify({ ...record, provider }));
    return records().hasPendingMigrationProviderSetup();
  };
  expect(await isMissing("")).toBe(true);
  writeFileSync(join(userData, "desktop-credential.json"), "{}");
  expect([await isMissing(""), await isMissing("anthropic")]).toEqual([false, true]);
});

test("reads the form of older builds, and an unfinished import as one", async () => {
  writeFileSync(path, '{"provider":"ollama","apiKey":"sk-secret"}');
  expect(await records().loadPendingMigrationProviderSetup()).toMatchObject({
    provider: "ollama",
    apiKey: "",
  });
  writeFileSync(path, JSON.stringify({ ...record, phase: "applying" }));
  await expect(records().loadPendingMigrationProviderSetup()).rejects.toThrow("still needs reconciliation");
});

test.each([
  ["{", "is malformed"],
  ["[]", "record root is not an object"],
  [{ version: 2 }, "invalid transaction metadata"],
  [{ knownReceiptIds: ["../x"] }, "invalid transaction metadata"],
  [{ target: "/elsewhere" }, "does not match this desktop profile"],
  [{ phase: "done" }, "does not match this desktop profile"],
  [{ credentialBackupPath: "/etc/passwd" }, "does not match this desktop profile"],
])("a record that cannot be trusted leads to the reset: %j", async (change, message) => {
  writeFileSync(path, typeof change === "string" ? change : JSON.stringify({ ...record, ...change }));
  const read = records().readPendingMigrationProviderSetup();
  await expect(read).rejects.toMatchObject({
    code: "setup_record_invalid",
    message: expect.stringContaining(message),
  });
});
