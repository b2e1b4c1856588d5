/** Reads the credential that a merge has archived: exactly the bytes that its receipt names, or nothing. */
import { createHash } from "node:crypto";
import { open, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { recordOf } from "../../core/record.ts";
import { type PrivacyRefusal, refusalsIn } from "../../profile/config-toml/privacy-refusals.ts";
import {
  type DesktopCredential,
  normalizeDesktopCredential,
} from "../../profile/credential/desktop-credential.ts";
import { parseJson } from "../../profile/parse-json.ts";
import { resolvedPathsEqual } from "../../profile/recovery/resolved-paths.ts";
import {
  isNested,
  requirePlainConsolidationDirectory,
  requirePlainConsolidationFile,
} from "./consolidation-paths.ts";
import type { DesktopProfileConsolidationResult } from "./consolidation-protocol.ts";

const NO_MATCH = "The archived Desktop credential no longer matches its receipt.";

const TEXT_FIELDS = [
  "provider",
  "model",
  "baseUrl",
  "apiKeyEnv",
  "encryptedApiKey",
  "modelRoutingMode",
  "routerMode",
  "routerPresetBinding",
  "routerDefaultTier",
  "searchProvider",
  "searchApiKeyEnv",
  "encryptedSearchApiKey",
  "encryption",
  "configAuthority",
  "importTransactionId",
  "createdAt",
  "updatedAt",
];

/** The archived file's text. */
export async function readArchivedCredential({
  backup_path: backup,
  configuration_source_recovery_id: source,
  configuration_source_credential_path: path,
  configuration_source_credential_sha256: digest,
  configuration_source_credential_size: size,
}: DesktopProfileConsolidationResult): Promise<string> {
  if (backup === null || source === null || path === null || digest === null || size === null) {
    throw new Error("Desktop profile consolidation returned an incomplete credential source.");
  }
  const expected = join(backup, "recovery-profiles", source, "desktop-credential.json");
  if (!resolvedPathsEqual(path, expected)) {
    throw new Error("Desktop profile consolidation returned an unexpected credential path.");
  }
  const profile = dirname(expected);
  const chain = [
    await requirePlainConsolidationDirectory(backup, "profile consolidation backup"),
    await requirePlainConsolidationDirectory(dirname(profile), "archived recovery container"),
    await requirePlainConsolidationDirectory(profile, "archived recovery profile"),
    await requirePlainConsolidationFile(expected, "archived Desktop credential"),
  ];
  if (!isNested(chain)) {
    throw new Error("The consolidated Desktop credential changed before it could be adopted.");
  }
  return readVerifiedConsolidatedCredential(path, chain.at(-1) ?? "", digest, size);
}

/** What the `config.toml` beside the archived credential refuses. A file that can't be read refuses nothing. */
export async function readArchivedRefusals(
  merge: DesktopProfileConsolidationResult | null,
): Promise<PrivacyRefusal[]> {
  try {
    const profile = dirname(merge?.configuration_source_credential_path ?? "");
    const config = join(profile, "pellowmarsh", "config.toml");
    return refusalsIn(await readFile(await requirePlainConsolidationFile(config, "config"), "utf8"));
  } catch {
    return [];
  }
}

async function readVerifiedConsolidatedCredential(
  path: string,
  expectedRealPath: string,
  expectedSha256: string,
  expectedSize: number,
): Promise<string> {
  const file = await open(path, "r");
  let bytes: Buffer;
  try {
    const before = await file.stat({ bigint: true });
    if (!before.isFile() || before.size !== BigInt(expectedSize)) throw new Error(NO_MATCH);
    bytes = await file.readFile();
    const after = await file.stat({ bigint: true });
    const isSame = (["dev", "ino", "mode", "size", "mtimeNs"] as const).every(
      (field) => before[field] === after[field],
    );
    if (!isSame) throw new Error("The archived Desktop credential changed while it was being read.");
  } finally {
    await file.close();
  }
  const real = await requirePlainConsolidationFile(path, "archived Desktop credential");
  const digest = createHash("sha256").update(bytes).digest("hex");
  const isExact = resolvedPathsEqual(real, expectedRealPath) && bytes.length === expectedSize;
  if (!isExact || digest !== expectedSha256) throw new Error(NO_MATCH);
  return bytes.toString("utf8");
}

/** Fails for whatever an older build cannot have written. */
export function parseArchivedCredential(text: string): DesktopCredential {
  const stored = recordOf(parseJson(text));
  const isOf = (type: string) => (field: string) =>
    stored?.[field] === undefined || typeof stored[field] === type;
  const isSound =
    stored !== null &&
    TEXT_FIELDS.every(isOf("string")) &&
    isOf("boolean")("disableNetworkObservability") &&
    (stored.routerTiers === undefined || recordOf(stored.routerTiers) !== null);
  if (!isSound) throw new Error("The archived Desktop credential has an invalid shape.");
  // A credential without routes gets those of its provider. They must follow the user to another provider.
  const binding = stored.routerTiers === undefined && { routerPresetBinding: "follow_primary" };
  return normalizeDesktopCredential({ ...binding, ...stored });
}
