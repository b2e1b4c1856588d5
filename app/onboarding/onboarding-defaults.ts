import { ROUTER_PROFILES } from "../generated/router-profiles.ts";
import { PROVIDER_CATALOG } from "../profile/catalogs/provider-catalog.ts";
import { DEFAULT_TEXT_ROUTER_TIER, TEXT_ROUTER_TIERS } from "../profile/catalogs/router-tiers.ts";
import { MODEL_ROUTING_MODES, ROUTER_MODES } from "../profile/catalogs/routing-modes.ts";
import { SEARCH_PROVIDER_CATALOG } from "../profile/catalogs/search-provider-catalog.ts";

export type OnboardingDefaults = typeof onboardingDefaults;

/** What a form for the model service can offer, for every page of ours. */
export const onboardingDefaults = {
  providers: PROVIDER_CATALOG,
  searchProviders: SEARCH_PROVIDER_CATALOG,
  router: {
    modelRoutingModes: MODEL_ROUTING_MODES,
    modes: ROUTER_MODES,
    defaultTier: DEFAULT_TEXT_ROUTER_TIER,
    textTiers: TEXT_ROUTER_TIERS,
    profiles: ROUTER_PROFILES,
  },
} as const;
