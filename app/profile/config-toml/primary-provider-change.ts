/**
 * Moves a profile with a `config.toml` to another provider. The router and the ensemble are read from the file itself,
 * since the credential only mirrors them and may be stale. Failures never quote the file, which may hold keys.
 */
import { recordOf } from "../../core/record.ts";
import { PROVIDER_BY_ID, supportsRouter } from "../catalogs/provider-catalog.ts";
import {
  DEFAULT_TEXT_ROUTER_TIER,
  defaultRouterTiers,
  normalizeRouterTiers,
  type RouterTierLadder,
  TEXT_ROUTER_TIERS,
  type TextRouterTier,
} from "../catalogs/router-tiers.ts";
import {
  type ModelRoutingMode,
  modelRoutingModeAllowed,
  normalizeRouterPresetBinding,
  type RouterPresetBinding,
} from "../catalogs/routing-modes.ts";
import {
  desktopRouterConfigPreambleLines,
  desktopRouterConfigTomlLines,
  ROUTER_TABLE,
  type RouterRecord,
  routerConfigTomlLines,
} from "./router-toml.ts";
import type { DesktopRouterUpdate } from "./router-update.ts";
import { assertTiersOfProvider, hasRoutes } from "./tier-providers.ts";
import {
  parseSavedConfig,
  parseToml,
  type TomlTable,
  tomlTableLines,
  tomlTableOf,
  tomlTextOf,
} from "./toml-text.ts";

export interface DesktopPrimaryProviderChange {
  /** The commit is refused when the file no longer holds exactly this text. */
  readonly expectedConfig: string;
  readonly router: {
    readonly routerMode: "recommended" | "custom" | "disabled";
    readonly routerDefaultTier: TextRouterTier;
    readonly routerTiers: RouterTierLadder;
    readonly routerPresetBinding?: RouterPresetBinding;
  };
  readonly modelRoutingMode: ModelRoutingMode;
  /** Router lines that stand before the first table. */
  readonly routerPreamble: readonly string[];
  readonly routerLines: readonly string[];
  readonly ensembleLines: readonly string[];
}

export interface DesktopPrimaryProviderChangeOptions {
  readonly existingRaw: string;
  readonly provider: string;
  /** The new provider's ladder; empty when it has none. */
  readonly defaultTiers: RouterTierLadder;
  readonly requestedRouter: DesktopRouterUpdate;
  /** Given only when the request named a routing mode. */
  readonly requestedMode?: ModelRoutingMode;
  /** The credential names another provider, whose routes may still stand in a file that names the new one already. */
  readonly followsOther?: boolean;
}

/** Null when the file already names this provider, or none: an ordinary save is enough then. */
export function prepareDesktopPrimaryProviderChange(
  options: DesktopPrimaryProviderChangeOptions,
): DesktopPrimaryProviderChange | null {
  const { existingRaw, provider, requestedRouter, requestedMode, followsOther = false } = options;
  const config = parseSavedConfig(existingRaw, "changing providers");
  const previousProvider = tomlTextOf(tomlTableOf(config.llm).provider).trim().toLowerCase();
  if (previousProvider === "" || (previousProvider === provider && !followsOther)) return null;

  const saved = tomlTableOf(config[ROUTER_TABLE]);
  const ensemble = ensembleAfterChange(tomlTableOf(config.llm_ensemble), provider, requestedMode);
  const isExplicit = requestedRouter.writeIntent === "replace";
  const binding = isExplicit
    ? requestedRouter.routerPresetBinding
    : normalizeRouterPresetBinding(saved.preset_binding);
  const replacesTiers = isExplicit || binding === "follow_primary";
  const wasOn = saved.enabled !== false;
  // At a provider without a ladder, a router needs routes of the user's own.
  const hasOwnRoutes = binding !== "follow_primary" && (isExplicit || hasRoutes(saved));
  const canStayOn = wasOn && (hasOwnRoutes || supportsRouter(provider));
  const isOn = requestedMode ? requestedMode === "tervane_router" : canStayOn;
  const selectedTiers = (): unknown => {
    if (isExplicit) return requestedRouter.routerTiers;
    if (replacesTiers) return options.defaultTiers;
    if (saved.tiers !== undefined) return jsonForm(saved.tiers);
    if (!isOn) return options.defaultTiers;
    return defaultRouterTiers(tomlTextOf(saved.tier_profile) || previousProvider, "recommended");
  };
  const router: DesktopPrimaryProviderChange["router"] = {
    routerMode: !isOn ? "disabled" : binding === "follow_primary" ? "recommended" : "custom",
    routerDefaultTier: isExplicit ? requestedRouter.routerDefaultTier : savedDefaultTier(saved),
    routerTiers: normalizeRouterTiers(selectedTiers(), {}),
    ...(binding && { routerPresetBinding: binding }),
  };
  if (isOn) assertTiersOfProvider(provider, router.routerTiers, { router: saved, ensemble });
  const intent = isOn === wasOn ? "preserve" : "toggle";
  return {
    expectedConfig: existingRaw,
    router,
    modelRoutingMode: modeAfterChange(provider, isOn, ensemble),
    routerPreamble: replacesTiers ? [] : desktopRouterConfigPreambleLines(router, existingRaw, intent),
    routerLines: replacesTiers
      ? replacedRouterLines(saved, router)
      : desktopRouterConfigTomlLines(router, existingRaw, intent),
    ensembleLines: ["", ...tomlTableLines("llm_ensemble", ensemble)],
  };
}

function ensembleAfterChange(
  saved: TomlTable,
  provider: string,
  requestedMode: ModelRoutingMode | undefined,
): TomlTable {
  const ensemble = { ...saved };
  if (requestedMode) ensemble.enabled = requestedMode === "llm_ensemble";
  const selectionMode = PROVIDER_BY_ID.get(provider)?.ensembleSelectionMode;
  // Any other mode, also none, can mean an ensemble of the user's own.
  if (selectionMode && (requestedMode === "llm_ensemble" || isProviderEnsemble(ensemble))) {
    ensemble.selection_mode = selectionMode;
  }
  return ensemble;
}

/** Whether the ensemble is one that a provider offers ready-made. */
function isProviderEnsemble({ selection_mode }: TomlTable): boolean {
  const mode = tomlTextOf(selection_mode).trim();
  return [...PROVIDER_BY_ID.values()].some((entry) => mode !== "" && entry.ensembleSelectionMode === mode);
}

function savedDefaultTier(saved: TomlTable): TextRouterTier {
  const name = tomlTextOf(saved.default_tier) || DEFAULT_TEXT_ROUTER_TIER;
  const tier = TEXT_ROUTER_TIERS.find((known) => known === name);
  if (!tier) {
    throw new Error("Review the saved Router default tier in Model Routing before changing providers.");
  }
  return tier;
}

/**
 * An ensemble or a router of the user's own may go on in the file beside any provider. The credential only takes the mode
 * where the provider has it too: otherwise it could not be read again.
 */
function modeAfterChange(provider: string, isRouterOn: boolean, ensemble: TomlTable): ModelRoutingMode {
  if (ensemble.enabled === true && modelRoutingModeAllowed("llm_ensemble", provider)) return "llm_ensemble";
  return isRouterOn && supportsRouter(provider) ? "tervane_router" : "direct";
}

/** The saved table with the desktop's keys set anew. Keys that the desktop does not know survive in their order. */
function replacedRouterLines(saved: TomlTable, router: RouterRecord): string[] {
  const written = tomlTableOf(parseToml(routerConfigTomlLines(router).join("\n"))[ROUTER_TABLE]);
  const { tier_profile: _, ...table } = saved;
  for (const key of ["enabled", "default_tier", "preset_binding", "tiers"]) {
    const value = written[key];
    if (value === undefined) delete table[key];
    else table[key] = value;
  }
  return tomlTableLines(ROUTER_TABLE, table);
}

/** The saved tiers as the credential can keep them. Numbers and dates that JSON would change are refused. */
function jsonForm(value: unknown): unknown {
  if (typeof value === "bigint" && Number.isSafeInteger(Number(value))) return Number(value);
  if (
    typeof value === "bigint" ||
    value instanceof Date ||
    (typeof value === "number" && !Number.isFinite(value))
  ) {
    throw new Error("Router tier contains a value that cannot be represented in TOML.");
  }
  if (Array.isArray(value)) return value.map(jsonForm);
  const record = recordOf(value);
  if (!record) return value;
  return Object.fromEntries(Object.entries(record).map(([key, member]) => [key, jsonForm(member)]));
}
