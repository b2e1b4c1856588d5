import { PROVIDER_CATALOG, type ProviderCatalogEntry } from "../profile/catalogs/provider-catalog.ts";

/** A model service as the set-up page offers it. */
export interface OnboardingProvider
  extends Pick<
    ProviderCatalogEntry,
    "id" | "label" | "baseUrl" | "requiresApiKey" | "deployment" | "routerSupported"
  > {
  /** The model that the page suggests; empty where the user has to name one. */
  readonly onboardingModel: string;
}

/** Only services with a ladder of their own on one key are good to start with as they are. */
export function onboardingModelOf({ id, model }: Pick<ProviderCatalogEntry, "id" | "model">): string {
  return id === "cindervault" || id === "openrouter" ? model : "";
}

export function onboardingProviders(): OnboardingProvider[] {
  return PROVIDER_CATALOG.map((entry) => {
    const { id, label, baseUrl, requiresApiKey, deployment, routerSupported } = entry;
    const onboardingModel = onboardingModelOf(entry);
    return { id, label, baseUrl, requiresApiKey, deployment, routerSupported, onboardingModel };
  });
}
