/*
 * Checks which write intent and which ladder owner a settings save leads to. Each case lays a few
 * changes over one set of base options, which by itself asks for nothing and therefore gives
 * "preserve". The last test looks at the ladder that a reset returns.
 */
import { expect, test } from "vitest";
import { defaultRouterTiers } from "../catalogs/router-tiers.ts";
import { normalizeDesktopCredential } from "../credential/desktop-credential.ts";
import { type DesktopRouterUpdateOptions, resolveDesktopRouterUpdate } from "./router-update.ts";

const defaultTiers = defaultRouterTiers("openai", "recommended");
const existing = normalizeDesktopCredential({ provider: "openai", routerPresetBinding: "follow_primary" });
const options: DesktopRouterUpdateOptions = {
  payload: {},
  existing,
  routerMode: "recommended",
  routerDefaultTier: "c1",
  defaultTiers,
  freshConfig: false,
  providerChangedWithoutConfig: false,
  switchesRouter: false,
  lacksLadder: false,
  changesWithoutRoutes: false,
};
/**
 * Another model is a change of routing, so the ladder becomes the user's own.
 */
const edited = { c3: { provider: "openai", model: "gpt-6" } };
/**
 * Neither field counts in the comparison: descriptions are left out, and a false flag equals an
 * absent one.
 */
const described = { c3: { description: "Mine.", imageOnly: false } };

// The default tier is given twice because the payload's field only shows that the request has one;
// the resolved option is what gets compared. In the reset case the edited tiers are ignored, since
// a reset returns before they are read.
test.each<[string, Partial<DesktopRouterUpdateOptions>, string, string | undefined]>([
  ["nothing about the router", {}, "preserve", "follow_primary"],
  ["the router switched", { switchesRouter: true }, "toggle", "follow_primary"],
  [
    "the router switched without routes",
    { switchesRouter: true, lacksLadder: true },
    "replace",
    "follow_primary",
  ],
  ["an edited tier", { payload: { routerTiers: edited } }, "replace", "custom"],
  ["another description", { payload: { routerTiers: described } }, "preserve", "follow_primary"],
  ["tiers that are no record", { payload: { routerTiers: "c0" } }, "preserve", "follow_primary"],
  ["another default", { payload: { routerDefaultTier: "c2" }, routerDefaultTier: "c2" }, "replace", "custom"],
  [
    "a reset",
    { payload: { routerTiers: edited, routerResetToRecommended: true } },
    "replace",
    "follow_primary",
  ],
  ["a first set-up", { existing: null, freshConfig: true }, "replace", "follow_primary"],
  ["no credential yet", { existing: null }, "preserve", undefined],
  ["a provider without a file", { providerChangedWithoutConfig: true }, "replace", "follow_primary"],
])("a save with %s", (_name, change, writeIntent, routerPresetBinding) => {
  const update = resolveDesktopRouterUpdate({ ...options, ...change });
  expect([update.writeIntent, update.routerPresetBinding]).toEqual([writeIntent, routerPresetBinding]);
});

test("a reset gives back the provider's ladder, as a copy", () => {
  const update = resolveDesktopRouterUpdate({ ...options, payload: { routerResetToRecommended: true } });
  expect(update.routerTiers).toEqual(defaultTiers);
  // A shared object would let a later change to the update alter the provider's defaults.
  expect(update.routerTiers).not.toBe(defaultTiers);
});
