import { credentialOfConfigText, lacksOnlyKey, serviceOf } from "../config-toml/model-service.ts";
import { readTomlTable } from "../config-toml/toml-scanner.ts";
import type { DesktopCredential } from "../credential/desktop-credential.ts";

/** An import whose provider still waits for its key. Until that is settled, no saved key is used. */
export interface OpenImport {
  readonly phase: "applying" | "needs-setup";
  /** Empty when the older installation named none: then the saved credential goes on. */
  readonly provider: string;
  readonly committedTransactionId: string;
}

/**
 * The credential that the settings start from. While an import waits for its key, the saved one is for a service that has been
 * replaced. Then one for the imported service takes its place.
 */
export function credentialSinceImport(
  saved: DesktopCredential | null,
  config: string | null,
  open: OpenImport | null,
): DesktopCredential | null {
  return saved && (importedCredential(config, open) ?? withServiceOfFile(saved, config));
}

/**
 * In an imported profile, the Control UI chooses the service, in `config.toml`. So the settings have to show that service:
 * otherwise the user's next key would be meant for the old one, and go to the new one. A saved key stays with its own service.
 */
function withServiceOfFile(saved: DesktopCredential, config: string | null): DesktopCredential {
  if (saved.configAuthority !== "profile" || config === null) return saved;
  if (!serviceOf(readTomlTable(config, "llm") ?? {}).provider) return saved;
  const { provider, model, baseUrl, apiKeyEnv, ...routing } = credentialOfConfigText(config);
  const { modelRoutingMode, routerDefaultTier, routerMode, routerPresetBinding, routerTiers } = routing;
  return {
    ...saved,
    ...{ provider, model, baseUrl, apiKeyEnv },
    ...{ modelRoutingMode, routerMode, routerDefaultTier, routerTiers, routerPresetBinding },
    encryptedApiKey: provider === saved.provider ? saved.encryptedApiKey : "",
  };
}

/**
 * For a profile without a credential: one for the service that its `config.toml` names. Null when more than the key is missing.
 */
export function lackingItsKey(config: string | null, open: OpenImport | null): DesktopCredential | null {
  const imported = importedCredential(config, open);
  if (imported || config === null || !lacksOnlyKey(config)) return imported;
  return credentialOfConfigText(config);
}

/** Null when no import waits for its key, and once `config.toml` names another service than the import. */
function importedCredential(config: string | null, open: OpenImport | null): DesktopCredential | null {
  if (config === null || open?.phase !== "needs-setup" || !open.committedTransactionId) return null;
  const { provider } = serviceOf(readTomlTable(config, "llm") ?? {});
  if (!provider || provider !== open.provider.trim().toLowerCase()) return null;
  const { committedTransactionId: importTransactionId } = open;
  return { ...credentialOfConfigText(config), configAuthority: "profile", importTransactionId };
}
