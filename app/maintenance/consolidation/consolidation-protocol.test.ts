import { expect, test } from "vitest";
import { parseDesktopProfileConsolidationProtocol } from "./consolidation-protocol.ts";

const OLD = "11111111-2222-4333-8444-55555555abcd";
const BACKUP = "/data/backups/profile-consolidation/x";
const MERGED = {
  schema_version: 1,
  outcome: "consolidated",
  stable_code: "profile_consolidation_complete",
  primary_home: "/data/pellowmarsh",
  credential_adoption_status: "pending",
  configuration_source_recovery_id: OLD.toUpperCase(),
  configuration_source_credential_path: `${BACKUP}/recovery-profiles/${OLD}/desktop-credential.json`,
  configuration_source_credential_sha256: "a".repeat(64),
  configuration_source_credential_size: 18,
  backup_path: BACKUP,
  receipt_path: `${BACKUP}/receipt.json`,
  consumed_recovery_ids: [OLD],
  revision: 2,
  errors: [],
};
const NOTHING = {
  credential_adoption_status: "not_required",
  configuration_source_recovery_id: null,
  configuration_source_credential_path: null,
  configuration_source_credential_sha256: null,
  configuration_source_credential_size: null,
};

test("reads what a merge has done, and drops what it doesn't know", () => {
  const { schema_version: _, ...known } = MERGED;
  expect(parseDesktopProfileConsolidationProtocol({ ...MERGED, secret: 1 })).toEqual(known);
  expect(parseDesktopProfileConsolidationProtocol({ ...MERGED, ...NOTHING })).toMatchObject(NOTHING);
});

test.each([
  [[], "unsupported protocol schema"],
  [{ ...MERGED, outcome: "fine" }, "invalid outcome"],
  [{ ...MERGED, stable_code: "" }, "omitted its stable code"],
  [{ ...MERGED, primary_home: undefined }, "omitted the primary home"],
  [{ ...MERGED, credential_adoption_status: "done" }, "invalid credential adoption status"],
  [{ ...MERGED, backup_path: undefined }, "invalid backup_path"],
  [{ ...MERGED, configuration_source_credential_sha256: "A".repeat(64) }, "invalid credential source"],
  [{ ...MERGED, configuration_source_credential_size: -1 }, "invalid credential source"],
  [{ ...MERGED, consumed_recovery_ids: {} }, "invalid consumed profile ids"],
  [{ ...MERGED, consumed_recovery_ids: ["../x"] }, "invalid consumed profile id."],
  [{ ...MERGED, consumed_recovery_ids: [OLD, OLD] }, "duplicate consumed profile ids"],
  [{ ...MERGED, configuration_source_recovery_id: OLD.replace("1", "2") }, "unconsumed configuration source"],
  [{ ...MERGED, revision: 0.5 }, "invalid revision"],
  [{ ...MERGED, errors: [1] }, "invalid errors"],
  // Each part is sound by itself, and they contradict each other.
  [{ ...MERGED, receipt_path: null }, "inconsistent outcome metadata"],
  [{ ...MERGED, credential_adoption_status: "not_required" }, "inconsistent outcome metadata"],
  [{ ...MERGED, ...NOTHING, credential_adoption_status: "pending" }, "inconsistent outcome metadata"],
  [{ ...MERGED, ...NOTHING, consumed_recovery_ids: [] }, "inconsistent outcome metadata"],
  [{ ...MERGED, ...NOTHING, outcome: "blocked" }, "inconsistent outcome metadata"],
])("a wrong document is refused: %#", (document, message) => {
  expect(() => parseDesktopProfileConsolidationProtocol(document)).toThrow(message);
});
