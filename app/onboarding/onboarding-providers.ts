import { PROVIDER_CATALOG, type ProviderCatalogEntry } from "../profile/provider-catalog.ts";

/** A model service as the set-up page offers it. */
export interface OnboardingProvider extends ProviderCatalogEntry {
  /** The model that the page suggests; empty where the user has to name one. */
  readonly onboardingModel: string;
}

/** Only services with a ladder of their own on one key are good to start with as they are. */
export function onboardingModelOf({ id, model }: Pick<ProviderCatalogEntry, "id" | "model">): string {
  return id === "cindervault" || id === "openrouter" ? model : "";
}

export function onboardingProviders(): OnboardingProvider[] {
  return PROVIDER_CATALOG.map((entry) => ({ ...entry, onboardingModel: onboardingModelOf(entry) }));
}
