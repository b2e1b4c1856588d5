/**
 * How the agent's model calls are routed, and which ways a provider allows. The model routing mode decides; the router
 * mode is its older name, still stored and derived.
 */
import { DesktopStartupError } from "../../core/startup-error.ts";
import { PROVIDER_BY_ID, supportsRouter } from "./provider-catalog.ts";

/** In the order in which setup offers them. */
export const MODEL_ROUTING_MODES = ["tervane_router", "direct", "llm_ensemble"] as const;
export type ModelRoutingMode = (typeof MODEL_ROUTING_MODES)[number];

export const ROUTER_MODES = ["recommended", "openrouter-mix", "disabled"] as const;
export type RouterMode = (typeof ROUTER_MODES)[number];

/** Whether the ladder is the provider's own and changes with the provider, or was edited by the user. */
export type RouterPresetBinding = "follow_primary" | "custom";

/** The stored or requested routing contradicts the provider. Its message tells the way out and quotes no input. */
export class DesktopRoutingConfigurationError extends DesktopStartupError {
  override readonly name = "DesktopRoutingConfigurationError";

  constructor() {
    super(
      "routing_invalid",
      'Model routing settings conflict with the selected provider. Choose a supported routing mode, or use "Reset setup" to configure it again.',
    );
  }
}

export function normalizeRouterPresetBinding(value: unknown): RouterPresetBinding | undefined {
  return value === "follow_primary" || value === "custom" ? value : undefined;
}

export function modelRoutingModeAllowed(mode: ModelRoutingMode, provider: string): boolean {
  if (mode === "direct") return true;
  if (mode === "llm_ensemble") return PROVIDER_BY_ID.get(provider)?.ensembleSelectionMode !== undefined;
  return supportsRouter(provider);
}

export function normalizeRouterMode(raw: unknown, provider: string): RouterMode {
  const word = wordOf(raw);
  if (word === "disabled") return word;
  if (word === "") return supportsRouter(provider) ? "recommended" : "disabled";
  if (word === "openrouter-mix" && provider === "openrouter") return word;
  if (word === "recommended" && supportsRouter(provider)) return word;
  throw new DesktopRoutingConfigurationError();
}

function modelRoutingModeForRouterMode(routerMode: RouterMode, provider: string): ModelRoutingMode {
  if (routerMode === "disabled") return "direct";
  if (routerMode === "openrouter-mix" && provider === "openrouter") return "llm_ensemble";
  if (supportsRouter(provider)) return "tervane_router";
  throw new DesktopRoutingConfigurationError();
}

export function routerModeForModelRoutingMode(mode: ModelRoutingMode, provider: string): RouterMode {
  if (mode === "direct") return "disabled";
  if (mode === "llm_ensemble" && modelRoutingModeAllowed(mode, provider)) return "recommended";
  return normalizeRouterMode("recommended", provider);
}

/** The mode that was asked for, else the one that the older router mode means, else what the provider does best. */
export function normalizeModelRoutingMode(
  raw: unknown,
  provider: string,
  fallbackRouterMode?: RouterMode,
): ModelRoutingMode {
  const word = wordOf(raw);
  const named = MODEL_ROUTING_MODES.find((mode) => mode === word);
  if (word !== "" && !named) throw new DesktopRoutingConfigurationError();
  const mode = named ?? defaultMode(provider, fallbackRouterMode);
  if (!modelRoutingModeAllowed(mode, provider)) throw new DesktopRoutingConfigurationError();
  if (named && fallbackRouterMode) {
    const agrees =
      fallbackRouterMode === routerModeForModelRoutingMode(mode, provider) ||
      (fallbackRouterMode === "openrouter-mix" && mode === "llm_ensemble");
    if (!agrees) throw new DesktopRoutingConfigurationError();
  }
  return mode;
}

function defaultMode(provider: string, routerMode: RouterMode | undefined): ModelRoutingMode {
  if (routerMode) return modelRoutingModeForRouterMode(routerMode, provider);
  return supportsRouter(provider) ? "tervane_router" : "direct";
}

function wordOf(raw: unknown): string {
  return raw === undefined || raw === null ? "" : String(raw).trim().toLowerCase();
}
