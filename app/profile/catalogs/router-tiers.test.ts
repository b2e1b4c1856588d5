import { expect, test } from "vitest";
import { PROVIDER_CATALOG } from "./provider-catalog.ts";
import { defaultRouterTiers, normalizeRouterTiers, normalizeTextTier } from "./router-tiers.ts";

const fallback = {
  c0: { provider: "p", model: "small", description: "Small.", thinkingLevel: "low" },
  c3: { provider: "p", model: "big", ensembleEnabled: true, supportsImage: true },
};

test("a ladder handed out never reaches the catalog", () => {
  const first = defaultRouterTiers("zhipu", "recommended");
  Object.assign(first.c1 ?? {}, { model: "changed" });
  expect(defaultRouterTiers("zhipu", "recommended").c1?.model).toBe("glm-5");
});

test("every provider with a ladder has its four text tiers, and nothing inherited counts as one", () => {
  const routed = PROVIDER_CATALOG.filter(({ routerSupported }) => routerSupported);
  expect([PROVIDER_CATALOG.length, routed.length]).toEqual([26, 20]);
  for (const { id } of routed) {
    const ladder = defaultRouterTiers(id, "recommended");
    expect(Object.keys(ladder).slice(0, 4)).toEqual(["c0", "c1", "c2", "c3"]);
    expect(Object.values(ladder).every(({ provider }) => provider === id)).toBe(true);
  }
  expect(() => defaultRouterTiers("constructor", "recommended")).toThrow("Model routing settings conflict");
});

test("a ladder keeps its opt-in to the ensemble only while there is no input at all", () => {
  expect(normalizeRouterTiers(undefined, fallback).c3).toEqual({
    provider: "p",
    model: "big",
    ensembleEnabled: true,
  });
  expect(normalizeRouterTiers({}, fallback).c3).toEqual({ provider: "p", model: "big" });
});

test("an entry is laid over the tier of its name, also under its older name and in snake case", () => {
  const tiers = normalizeRouterTiers(
    {
      t0: { model: " tiny ", image_only: true, ensemble_enabled: "yes", max_tokens: 5, supports_image: true },
      __proto__x: { provider: "p", model: "m" },
      "bad.name": { provider: "p", model: "m" },
      nameless: { model: "m" },
      c1: "text",
    },
    fallback,
  );
  expect(Object.keys(tiers)).toEqual(["c0", "c3", "__proto__x"]);
  expect(tiers.c0).toEqual({
    provider: "p",
    model: "tiny",
    description: "Small.",
    imageOnly: true,
    thinkingLevel: "low",
    ensembleEnabled: true,
    max_tokens: 5,
  });
});

test("a tier named like a part of every object is a tier and nothing else", () => {
  const tiers = normalizeRouterTiers(JSON.parse('{"__proto__": {"provider": "p", "model": "m"}}'), {});
  expect(Object.keys(tiers)).toEqual(["__proto__"]);
  expect(Object.getPrototypeOf(tiers)).toBe(Object.prototype);
});

test.each([
  [" T2 ", "c2"],
  ["c5", "c1"],
  ["image_model", "c1"],
  [undefined, "c1"],
])("the text tier of %j is %s", (raw, expected) => {
  expect(normalizeTextTier(raw)).toBe(expected);
});
