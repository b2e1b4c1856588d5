import { join } from "node:path";
import { isRecoveryProfileId } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";
import { directoryEntries, type MetadataFiles } from "./metadata-files.ts";

const MAX_CONSOLIDATION_RECEIPTS = 32;
const CONSOLIDATION_MAX_BYTES = 512 * 1024;

/**
 * Whether every backup of a consolidation belongs to a finished one, so that no credential waits for its adoption
 * behind a newer receipt. The archived credentials and databases are never opened.
 */
export function completedConsolidationBackups(
  files: MetadataFiles,
  userData: string,
  home: string,
  receiptMaxBytes: number,
): boolean {
  const backups = join(userData, "backups");
  const container = join(backups, "profile-consolidation");
  for (const folder of [backups, container]) {
    const status = files.status(folder);
    if (!status) return true;
    if (!status.isDirectory()) return false;
  }
  let count = 0;
  let budget = CONSOLIDATION_MAX_BYTES;
  for (const name of directoryEntries(container)) {
    count += 1;
    if (count > MAX_CONSOLIDATION_RECEIPTS || !isRecoveryProfileId(name)) return false;
    const path = join(container, name);
    if (!files.status(path)?.isDirectory()) return false;
    const text = files.readText(join(path, "receipt.json"), Math.min(receiptMaxBytes, budget));
    budget -= Buffer.byteLength(text);
    if (!isFinishedReceipt(JSON.parse(text), name, path, home)) return false;
  }
  return true;
}

function isFinishedReceipt(value: unknown, id: string, path: string, home: string): boolean {
  const receipt = recordOf(value);
  if (!receipt) return false;
  const { errors, consumed_recovery_ids: consumed, configuration_source_recovery_id: source } = receipt;
  return (
    receipt.schema_version === 1 &&
    receipt.outcome === "consolidated" &&
    receipt.stable_code === "profile_consolidation_complete" &&
    receipt.transaction_id === id &&
    receipt.primary_home === home &&
    receipt.backup_path === path &&
    receipt.receipt_path === join(path, "receipt.json") &&
    isCount(receipt.revision) &&
    Array.isArray(errors) &&
    errors.length === 0 &&
    Array.isArray(consumed) &&
    consumed.every(isRecoveryProfileId) &&
    (source === null || consumed.some((consumedId) => consumedId === source)) &&
    isAdoptionSettled(receipt, path)
  );
}

function isAdoptionSettled(receipt: Readonly<Record<string, unknown>>, path: string): boolean {
  const {
    credential_adoption_status: status,
    configuration_source_recovery_id: source,
    configuration_source_credential_path: credentialPath,
    configuration_source_credential_sha256: digest,
    configuration_source_credential_size: size,
  } = receipt;
  if (status === "not_required") return credentialPath === null && digest === null && size === null;
  return (
    status === "complete" &&
    typeof source === "string" &&
    credentialPath === join(path, "recovery-profiles", source, "desktop-credential.json") &&
    typeof digest === "string" &&
    /^[0-9a-f]{64}$/.test(digest) &&
    isCount(size)
  );
}

function isCount(value: unknown): boolean {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= 0;
}
