import { serviceOf } from "../config-toml/model-service.ts";
import { readTomlTable } from "../config-toml/toml-scanner.ts";
import { type DesktopCredential, normalizeDesktopCredential } from "../credential/desktop-credential.ts";

/** An import whose provider still waits for its key. Until that is settled, no saved key is used. */
export interface OpenImport {
  readonly phase: "applying" | "needs-setup";
  /** Empty when the older installation named none: then the saved credential goes on. */
  readonly provider: string;
  readonly committedTransactionId: string;
}

/**
 * What the settings begin with. While an import waits for its key, a credential from before it speaks of a service that has been
 * replaced: that of the imported profile stands in its place, which lacks nothing but the key. Not so once `config.toml` names
 * another service than the import.
 */
export function credentialSinceImport(
  saved: DesktopCredential | null,
  config: string | null,
  open: OpenImport | null,
): DesktopCredential | null {
  if (!saved || config === null || open?.phase !== "needs-setup" || !open.committedTransactionId)
    return saved;
  const service = serviceOf(readTomlTable(config, "llm") ?? {});
  if (!service.provider || service.provider !== open.provider.trim().toLowerCase()) return saved;
  const { committedTransactionId: importTransactionId } = open;
  return normalizeDesktopCredential({ ...service, configAuthority: "profile", importTransactionId });
}
