import { PROVIDER_CATALOG, type ProviderCatalogEntry } from "../catalogs/provider-catalog.ts";
import {
  SEARCH_PROVIDER_CATALOG,
  type SearchProviderCatalogEntry,
} from "../catalogs/search-provider-catalog.ts";
import { credentialOfConfigText } from "../config-toml/model-service.ts";
import type { DesktopCredential } from "../credential/desktop-credential.ts";
import { isReportingShownOff } from "./reporting-choice.ts";

type ShownFields =
  | "provider"
  | "model"
  | "baseUrl"
  | "modelRoutingMode"
  | "routerMode"
  | "routerDefaultTier"
  | "routerTiers"
  | "routerPresetBinding"
  | "searchProvider"
  | "searchApiKeyEnv"
  | "disableNetworkObservability";

/** The settings as a page may see them: of the keys only whether there is one. */
export interface DesktopSettingsSnapshot extends Pick<DesktopCredential, ShownFields> {
  readonly apiKeyConfigured: boolean;
  readonly searchApiKeyConfigured: boolean;
  readonly configManagedByProfile: boolean;
  readonly searchProviders: readonly SearchProviderCatalogEntry[];
  readonly providers: readonly (Pick<ProviderCatalogEntry, "label" | "model" | "baseUrl"> & {
    readonly providerId: string;
  })[];
  readonly gateway: { readonly url: string; readonly owned: boolean };
}

/** Without a credential the snapshot shows what `config.toml` says of model service and reporting, else the defaults. */
export function settingsSnapshot(
  saved: DesktopCredential | null,
  config: string | null,
  gatewayState: DesktopSettingsSnapshot["gateway"],
): DesktopSettingsSnapshot {
  const credential = saved ?? credentialOfConfigText(config ?? "");
  return {
    provider: credential.provider,
    model: credential.model,
    baseUrl: credential.baseUrl,
    apiKeyConfigured: credential.encryptedApiKey !== "",
    modelRoutingMode: credential.modelRoutingMode,
    routerMode: credential.routerMode,
    routerDefaultTier: credential.routerDefaultTier,
    routerTiers: credential.routerTiers,
    ...(credential.routerPresetBinding && { routerPresetBinding: credential.routerPresetBinding }),
    searchProvider: credential.searchProvider,
    searchApiKeyEnv: credential.searchApiKeyEnv,
    searchApiKeyConfigured: credential.encryptedSearchApiKey !== "",
    disableNetworkObservability: isReportingShownOff(saved, config),
    configManagedByProfile: credential.configAuthority === "profile",
    searchProviders: SEARCH_PROVIDER_CATALOG,
    providers: PROVIDER_CATALOG.map(({ id, label, model, baseUrl }) => ({
      providerId: id,
      label,
      model,
      baseUrl,
    })),
    gateway: { ...gatewayState },
  };
}
