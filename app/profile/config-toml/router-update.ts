/** Decides what a settings save does to the router: its ladder, who owns it, and how much of the file is rewritten. */

import { recordOf } from "../../core/record.ts";
import {
  DEFAULT_TEXT_ROUTER_TIER,
  normalizeRouterTiers,
  type RouterTierLadder,
  type TextRouterTier,
} from "../catalogs/router-tiers.ts";
import {
  normalizeRouterPresetBinding,
  type RouterMode,
  type RouterPresetBinding,
} from "../catalogs/routing-modes.ts";
import type { DesktopCredential } from "../credential/desktop-credential.ts";
import type { RouterWriteIntent } from "./router-toml.ts";

export interface DesktopRouterUpdate {
  readonly routerMode: RouterMode;
  readonly routerDefaultTier: TextRouterTier;
  readonly routerTiers: RouterTierLadder;
  readonly routerPresetBinding?: RouterPresetBinding;
  readonly writeIntent: RouterWriteIntent;
}

export interface DesktopRouterUpdateOptions {
  /** The settings request. It can ask for a reset, but never name the owner of the ladder or its defaults. */
  readonly payload: {
    readonly routerTiers?: unknown;
    readonly routerDefaultTier?: unknown;
    readonly routerResetToRecommended?: unknown;
  };
  readonly existing: DesktopCredential | null;
  readonly routerMode: RouterMode;
  readonly routerDefaultTier: TextRouterTier;
  /** The ladder of the provider being saved; empty when it has none. */
  readonly defaultTiers: RouterTierLadder;
  readonly freshConfig: boolean;
  readonly providerChangedWithoutConfig: boolean;
  /** The request turns the router on or off in the file as it is. */
  readonly switchesRouter: boolean;
  /** The file has no routes that a router could be switched on with. */
  readonly lacksLadder: boolean;
  /** The provider changes, and the file has no routes that could stay. */
  readonly changesWithoutRoutes: boolean;
}

export function resolveDesktopRouterUpdate(options: DesktopRouterUpdateOptions): DesktopRouterUpdate {
  const { payload, existing, routerMode, routerDefaultTier, defaultTiers } = options;
  const recommended = (tier: TextRouterTier): DesktopRouterUpdate => ({
    routerMode,
    routerDefaultTier: tier,
    routerTiers: structuredClone(defaultTiers),
    routerPresetBinding: "follow_primary",
    writeIntent: "replace",
  });
  if (options.freshConfig || payload.routerResetToRecommended === true) {
    return recommended(DEFAULT_TEXT_ROUTER_TIER);
  }
  const saved = existing?.routerTiers ?? {};
  const stored = Object.keys(saved).length > 0 ? saved : defaultTiers;
  const requested = recordOf(payload.routerTiers);
  const routerTiers = requested
    ? normalizeRouterTiers(requested, defaultTiers)
    : normalizeRouterTiers(stored, stored);
  // A page sends back what it was shown. That is no edit, also when another provider's ladder has more tiers.
  const tiersChanged =
    requested !== null &&
    semanticForm(routerTiers) !== semanticForm(normalizeRouterTiers(stored, defaultTiers));
  const defaultTierChanged =
    (payload.routerDefaultTier ?? null) !== null &&
    routerDefaultTier !== (existing?.routerDefaultTier ?? DEFAULT_TEXT_ROUTER_TIER);
  const edited = tiersChanged || defaultTierChanged;
  // Never guessed from a ladder that happens to equal the catalog's.
  const routerPresetBinding = edited ? "custom" : normalizeRouterPresetBinding(existing?.routerPresetBinding);
  const followsProvider = options.providerChangedWithoutConfig && routerPresetBinding === "follow_primary";
  if (followsProvider || (options.changesWithoutRoutes && !edited)) {
    return recommended(routerDefaultTier);
  }
  const { switchesRouter } = options;
  const needsLadder = switchesRouter && options.lacksLadder && routerMode !== "disabled";
  return {
    routerMode,
    routerDefaultTier,
    routerTiers,
    ...(routerPresetBinding && { routerPresetBinding }),
    writeIntent: edited || needsLadder ? "replace" : switchesRouter ? "toggle" : "preserve",
  };
}

/** Equal texts mean equal routing: descriptions and flags at their defaults don't count, nor does the order of keys. */
function semanticForm(tiers: RouterTierLadder): string {
  const meaning = Object.entries(tiers).map(([name, { description, imageOnly, thinkingLevel, ...tier }]) => [
    name,
    { ...tier, ...(imageOnly && { imageOnly }), ...(thinkingLevel && { thinkingLevel }) },
  ]);
  return JSON.stringify(Object.fromEntries(meaning), (_key, value: unknown) => {
    const record = recordOf(value);
    return record
      ? Object.fromEntries(Object.entries(record).sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0)))
      : value;
  });
}
