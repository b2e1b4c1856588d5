/** The ladder of models that the gateway's router picks from, one tier for each strength of work. */

import { recordOf } from "../../core/record.ts";
import { ROUTER_PROFILES } from "../../generated/router-profiles.ts";
import { normalizeBooleanSetting } from "../boolean-settings.ts";
import { supportsRouter } from "./provider-catalog.ts";
import { DesktopRoutingConfigurationError, type RouterMode } from "./routing-modes.ts";

/** From fastest and cheapest to strongest. */
export const TEXT_ROUTER_TIERS = ["c0", "c1", "c2", "c3"] as const;
export type TextRouterTier = (typeof TEXT_ROUTER_TIERS)[number];
export const DEFAULT_TEXT_ROUTER_TIER: TextRouterTier = "c1";

export interface RouterTier {
  readonly provider: string;
  readonly model: string;
  readonly description?: string;
  /** The tier serves image inputs only. */
  readonly imageOnly?: boolean;
  readonly thinkingLevel?: string;
  readonly ensembleSelectionMode?: string;
  /** Present only where its source had it: a ladder owns its opt-in to the ensemble. */
  readonly ensembleEnabled?: boolean;
  /** Keys that the desktop does not know are kept as they came. */
  readonly [extra: string]: unknown;
}

/** Tiers by name, in the order in which they are written. */
export type RouterTierLadder = Readonly<Record<string, RouterTier>>;

export const ROUTER_TIER_NAME = /^[A-Za-z0-9_-]+$/;

/** Every spelling of the keys that a tier is known by; the rest are extra keys. */
export const KNOWN_TIER_KEYS: ReadonlySet<string> = new Set([
  "provider",
  "model",
  "description",
  "supportsImage",
  "supports_image",
  "imageOnly",
  "image_only",
  "thinkingLevel",
  "thinking_level",
  "ensembleEnabled",
  "ensemble_enabled",
  "ensembleSelectionMode",
  "ensemble_selection_mode",
]);

/** Older profiles called the text tiers t0 to t3. */
function canonicalTierKey(key: string): string {
  return /^t[0-3]$/.test(key) ? `c${key[1]}` : key;
}

export function normalizeTextTier(raw: unknown): TextRouterTier {
  const name = canonicalTierKey(textOf(raw).trim().toLowerCase());
  return TEXT_ROUTER_TIERS.find((tier) => tier === name) ?? DEFAULT_TEXT_ROUTER_TIER;
}

/** The provider's recommended ladder, as a copy of the caller's own. */
export function defaultRouterTiers(provider: string, mode: RouterMode): RouterTierLadder {
  if (mode === "disabled") return {};
  const ladder = supportsRouter(provider) ? ROUTER_PROFILES[provider] : undefined;
  if (!ladder || (mode === "openrouter-mix" && provider !== "openrouter")) {
    throw new DesktopRoutingConfigurationError();
  }
  return structuredClone(ladder);
}

/** A model belongs to its provider: the tiers of another one say nothing about it. */
export function tiersOfProvider(provider: string, tiers: RouterTierLadder): RouterTierLadder {
  return Object.fromEntries(
    Object.entries(tiers).filter(([, tier]) => tier.provider.trim().toLowerCase() === provider),
  );
}

export function routerDefaultModel(tiers: RouterTierLadder, defaultTier: string): string {
  for (const name of [defaultTier, "c1", "c0"]) {
    const model = Object.hasOwn(tiers, name) ? tiers[name]?.model : undefined;
    if (model) return model;
  }
  return "";
}

/** Lays a stored or requested ladder over a fallback. Entries without a provider and a model are ignored. */
export function normalizeRouterTiers(raw: unknown, fallback: RouterTierLadder): RouterTierLadder {
  const input = recordOf(raw);
  const tiers = new Map<string, RouterTier>();
  for (const [name, { supportsImage, ensembleEnabled, ...tier }] of Object.entries(fallback)) {
    // An upgraded catalog must not switch a tier that the user already had into the ensemble.
    const keepsEnsemble = !input && ensembleEnabled !== undefined;
    tiers.set(name, keepsEnsemble ? { ...tier, ensembleEnabled } : tier);
  }
  for (const [key, value] of Object.entries(input ?? {})) {
    const name = canonicalTierKey(key);
    const entry = recordOf(value);
    if (!entry || !ROUTER_TIER_NAME.test(name)) continue;
    const tier = normalizeTier(entry, tiers.get(name));
    if (tier) tiers.set(name, tier);
  }
  return Object.fromEntries(tiers);
}

function normalizeTier(
  entry: Readonly<Record<string, unknown>>,
  current: RouterTier | undefined,
): RouterTier | null {
  const provider = textOf(entry.provider).trim() || current?.provider;
  const model = textOf(entry.model).trim() || current?.model;
  if (!provider || !model) return null;
  const { ensembleEnabled: _, ...inherited } = current ?? {};
  const extras = Object.entries(entry).filter(([key]) => !KNOWN_TIER_KEYS.has(key));
  const selectionMode = textOf(
    entry.ensembleSelectionMode ?? entry.ensemble_selection_mode ?? current?.ensembleSelectionMode,
  );
  const ownsEnsemble = Object.hasOwn(entry, "ensembleEnabled") || Object.hasOwn(entry, "ensemble_enabled");
  return {
    ...inherited,
    ...Object.fromEntries(extras),
    provider,
    model,
    description: textOf(entry.description) || current?.description || "",
    imageOnly: Boolean(entry.imageOnly ?? entry.image_only ?? current?.imageOnly),
    thinkingLevel: textOf(entry.thinkingLevel ?? entry.thinking_level ?? current?.thinkingLevel),
    ...(selectionMode && { ensembleSelectionMode: selectionMode }),
    ...(ownsEnsemble && {
      ensembleEnabled: normalizeBooleanSetting(entry.ensembleEnabled ?? entry.ensemble_enabled, false),
    }),
  };
}

function textOf(value: unknown): string {
  return typeof value === "string" || typeof value === "number" || typeof value === "boolean"
    ? String(value)
    : "";
}
