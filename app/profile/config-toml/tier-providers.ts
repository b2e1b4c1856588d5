/** Keeps the router from calling a provider whose key the gateway does not have. */
import { type RouterTierLadder, TEXT_ROUTER_TIERS } from "../catalogs/router-tiers.ts";
import { type TomlTable, tomlTableOf, tomlTextOf } from "./toml-text.ts";

/** Refuses a ladder that calls another provider, unless the router's table in `config.toml` allows it. */
export function assertTiersOfProvider(
  provider: string,
  tiers: RouterTierLadder,
  { router, ensemble }: { readonly router: TomlTable; readonly ensemble: TomlTable },
): void {
  if (router.cross_provider_tiers === true) return;
  const isForeign = executableTextTiers(tiers, ensemble).some(
    (tier) => ![provider, ""].includes(tier.provider.trim().toLowerCase()),
  );
  if (isForeign) {
    throw new Error(
      "Saved Router tiers use another provider. Disable Router, reset to recommended routes, or resolve the provider change in Model Routing.",
    );
  }
}

/** Whether the router's table says by itself which models it picks from. */
export function hasRoutes({ tiers, tier_profile }: TomlTable): boolean {
  return Object.keys(tomlTableOf(tiers)).length > 0 || tomlTextOf(tier_profile).trim() !== "";
}

/** The gateway's own rule: which text tiers can be called, given the ensemble's settings. */
function executableTextTiers(tiers: RouterTierLadder, ensemble: TomlTable) {
  const ladder = TEXT_ROUTER_TIERS.flatMap((name) => {
    const tier = Object.hasOwn(tiers, name) ? tiers[name] : undefined;
    return tier ? [{ ...tier, isTop: name === "c3" }] : [];
  });
  const mode = tomlTextOf(ensemble.selection_mode).trim() || "custom_b5";
  const isIndependent = ["custom_b5", "static_openrouter_b5", "static_cindervault_b5"].includes(mode);
  const isDynamic =
    ladder.some(
      (tier) =>
        tier.ensembleSelectionMode === "router_dynamic" &&
        (!tier.isTop || tier.ensembleEnabled === undefined),
    ) ||
    (mode === "router_dynamic" &&
      (ensemble.enabled === true || ladder.some((tier) => tier.isTop && tier.ensembleEnabled === true)));
  if (isDynamic) return ladder;
  return ladder.filter((tier) => {
    if (tier.ensembleEnabled === undefined && tier.ensembleSelectionMode) return true;
    if (ensemble.enabled === true && isIndependent) return false;
    return !(tier.isTop && tier.ensembleEnabled === true);
  });
}
