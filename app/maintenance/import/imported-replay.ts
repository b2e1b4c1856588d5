import { normalizeProvider, providerDefaults } from "../../profile/catalogs/provider-catalog.ts";
import type { MigrationProviderPrefill } from "../../profile/credential/credential-store.ts";
import type { DesktopCredential } from "../../profile/credential/desktop-credential.ts";

/**
 * Whether the credential already comes from this import: a process may have adopted it, and been killed before it deleted the
 * import's record.
 */
export function existingCredentialMatchesImportedReplay(
  credential: DesktopCredential,
  prefill: MigrationProviderPrefill,
  transactionId: string,
): boolean {
  const provider = normalizeProvider(prefill.provider);
  const defaults = providerDefaults(provider);
  return (
    transactionId !== "" &&
    credential.configAuthority === "profile" &&
    credential.importTransactionId === transactionId &&
    normalizeProvider(credential.provider) === provider &&
    credential.model.trim() === (prefill.model || defaults.model).trim() &&
    normalizedImportedBaseUrl(credential.baseUrl) ===
      normalizedImportedBaseUrl(prefill.baseUrl || defaults.baseUrl) &&
    credential.apiKeyEnv === (prefill.apiKeyEnv || defaults.apiKeyEnv)
  );
}

/** An address in the form in which two of them can be compared. */
function normalizedImportedBaseUrl(text: string): string {
  const trimmed = text.trim();
  if (!URL.canParse(trimmed)) return trimmed.replace(/\/+$/, "");
  const url = new URL(trimmed);
  url.hash = "";
  return url.href.replace(/\/$/, "");
}
