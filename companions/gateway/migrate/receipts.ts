/** The proofs of committed imports. Each is a folder in the home that the import has made, named after its transaction. */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { isDirectory, readOptional } from "../../common/files.ts";
import { record } from "../../common/http.ts";
import type { Profile } from "../profile.ts";

const TRANSACTION_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
export const RECEIPT = "receipt.json";

export interface ImportIdentity {
  readonly source: string;
  readonly source_kind: string;
  readonly target: string;
}

export interface Receipt extends ImportIdentity {
  readonly id: string;
  readonly at: string;
  readonly provider_connection: unknown;
  readonly report: unknown;
}

export function receiptRoot({ home }: Pick<Profile, "home">): string {
  return join(home, "migration", "pellowmarsh");
}

/** The receipts of this import, the newest first. Null when one cannot be read. */
export function matchingReceipts(profile: Profile, identity: ImportIdentity): Receipt[] | null {
  const root = receiptRoot(profile);
  const names = isDirectory(root) ? readdirSync(root).filter((name) => TRANSACTION_ID.test(name)) : [];
  const receipts: Receipt[] = [];
  for (const id of names) {
    const text = readOptional(join(root, id, RECEIPT))?.toString("utf8");
    let stored: Readonly<Record<string, unknown>> | null;
    try {
      stored = record(JSON.parse(text ?? ""));
    } catch {
      return null;
    }
    const isSame = (["source", "source_kind", "target"] as const).every(
      (key) => stored?.[key] === identity[key],
    );
    if (stored && isSame) {
      const { at, provider_connection = null, report } = stored;
      receipts.push({ ...identity, id, at: String(at), provider_connection, report });
    }
  }
  return receipts.sort((a, b) => (a.at < b.at ? 1 : -1));
}
