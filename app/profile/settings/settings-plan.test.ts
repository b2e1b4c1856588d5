import { expect, test } from "vitest";
import { normalizeDesktopCredential } from "../credential/desktop-credential.ts";
import { parseDesktopSettingsPayload } from "./settings-payload.ts";
import { assertDesktopSettingsComplete, planDesktopSettings } from "./settings-plan.ts";

const routed = normalizeDesktopCredential({
  provider: "openai",
  baseUrl: "https://mine",
  searchProvider: "exa",
});
const direct = normalizeDesktopCredential({ provider: "openai", model: "m", modelRoutingMode: "direct" });
const plan = (saved: typeof routed | null, request: object, config: string | null = "") =>
  planDesktopSettings(parseDesktopSettingsPayload(request), saved, config);

test.each([
  ["a mode alone decides", routed, { routerMode: "disabled" }, { modelRoutingMode: "direct" }],
  ["the newer name, too", direct, { modelRoutingMode: "tervane_router" }, { routerMode: "recommended" }],
  ["no mode keeps the saved one", direct, { model: "n" }, { modelRoutingMode: "direct", model: "n" }],
  ["a choice left open is none", direct, { modelRoutingMode: undefined }, { modelRoutingMode: "direct" }],
  ["a blank endpoint means the default", routed, { baseUrl: " " }, { baseUrl: "https://api.openai.com/v1" }],
  ["the rest stays", routed, {}, { baseUrl: "https://mine", searchApiKeyEnv: "EXA_API_KEY" }],
  [
    "another provider brings its own",
    direct,
    { provider: "Ollama " },
    { provider: "ollama", model: "", apiKeyEnv: "" },
  ],
])("%s", (_, saved, request, expected) => {
  expect(plan(saved, request).fields).toMatchObject(expected);
});

test("without a credential, a key is for the service that the file names", () => {
  const config = "[llm]\nprovider = 'anthropic'\nmodel = 'mine'\nbase_url = 'https://mine'";
  const service = { provider: "anthropic", model: "mine", baseUrl: "https://mine" };
  expect(plan(null, { apiKey: "k" }, config).fields).toMatchObject(service);
});

test("services that only a newer version knows keep their keys until others are chosen", () => {
  const newer = normalizeDesktopCredential({
    provider: "unheard-of",
    apiKeyEnv: "UNHEARD_KEY",
    searchProvider: "seeker",
    searchApiKeyEnv: "SEEKER_KEY",
  });
  const kept = { apiKeyEnv: "UNHEARD_KEY", searchProvider: "seeker", searchApiKeyEnv: "SEEKER_KEY" };
  expect(plan(newer, { model: "n" }).fields).toMatchObject(kept);
  expect(plan(newer, { searchProvider: "seeker" }).fields).toMatchObject(kept);
  const others = plan(newer, { provider: "anthropic", searchProvider: "brave" }).fields;
  expect(others).toMatchObject({ apiKeyEnv: "ANTHROPIC_API_KEY", searchApiKeyEnv: "BRAVE_SEARCH_API_KEY" });
  expect(plan(newer, { searchProvider: "duckduckgo" }).fields).toMatchObject({ searchApiKeyEnv: "" });
});

test("an address takes no password, unless it has one already", () => {
  const baseUrl = "http://user:password@host/v1";
  for (const address of [baseUrl, "user:password@host/v1"]) {
    expect(() => plan(direct, { baseUrl: address })).toThrow("must not contain");
  }
  for (const address of ["host:8080/v1", "https://host/v1@latest"]) {
    expect(plan(direct, { baseUrl: address }).fields.baseUrl).toBe(address);
  }
  expect(plan({ ...direct, baseUrl }, { model: "n" }).fields).toMatchObject({ baseUrl, model: "n" });
  expect(plan(null, { provider: "ollama", baseUrl }, `[llm]\nbase_url = "${baseUrl}"`).fields).toMatchObject({
    baseUrl,
  });
});

test("what a copied text brings along unseen is dropped, but not the joiners of an address", () => {
  const name = "\u0646\u0627\u0645\u0647\u200c\u0627\u06cc";
  const request = { apiKey: "\ufeffsk-\u200ba\tb\u200d", baseUrl: `https://\u2060${name}.example\n` };
  const expected = { apiKey: "sk-ab", baseUrl: `https://${name}.example` };
  expect(parseDesktopSettingsPayload(request)).toEqual(expected);
});

test.each([
  ['"sk-a"', "sk-a"],
  ["'sk-a'\r\n", "sk-a"],
  [" “sk-a” ", "sk-a"],
  ["`sk-a`", "sk-a"],
  ["\"'sk-a'\"", "'sk-a'"],
  ['sk-a"', 'sk-a"'],
  ['"', '"'],
])("the key %j is saved as %j", (apiKey, expected) => {
  const request = { apiKey, searchApiKey: apiKey, model: apiKey.trim() };
  const saved = { apiKey: expected, searchApiKey: expected, model: apiKey.trim() };
  expect(parseDesktopSettingsPayload(request)).toEqual(saved);
});

test("a router ends with its provider, but not one that the request names or that has the user's own routes", () => {
  const request = { provider: "anthropic" };
  const message = "conflict with the selected provider";
  expect(() => plan(routed, { ...request, modelRoutingMode: "tervane_router" })).toThrow(message);
  const router =
    "preset_binding = 'follow_primary'\n[tervane_router.tiers.c1]\nprovider = 'openai'\nmodel = 'm'";
  const config = `[llm]\nprovider = 'openai'\n[tervane_router]\n${router}`;
  for (const text of [null, config]) {
    const expected = { modelRoutingMode: "direct", routerMode: "disabled", model: "claude-sonnet-4-5" };
    expect(plan(routed, request, text).fields).toMatchObject(expected);
  }
  const custom = config.replace("follow_primary", "custom");
  expect(() => plan(routed, request, custom)).toThrow("Saved Router tiers use another provider.");
});

test("only a fresh configuration or an edit writes the router anew", () => {
  const intent = (...input: Parameters<typeof plan>) => plan(...input).writeIntent;
  expect(intent(null, { provider: "openai" }, null)).toBe("replace");
  expect(intent(null, { provider: "openai" }, 'a = "mine"')).toBe("preserve");
  expect(plan(null, { provider: "gemini" }, "[llm]\nprovider = 'anthropic'").fields).toMatchObject({
    routerTiers: { c1: { provider: "gemini" } },
  });
  expect(intent(routed, { routerDefaultTier: "c2" })).toBe("replace");
  expect(intent(routed, { routerMode: "disabled" })).toBe("toggle");
  expect(intent(routed, { searchProvider: "brave" })).toBe("preserve");
});

test("a request that names a mode sets the file's own switch, which the Control UI may have moved", () => {
  const off = "[llm]\nprovider = 'openai'\n[tervane_router]\nenabled = false";
  const request = { modelRoutingMode: "tervane_router" };
  expect(plan(routed, request, off).writeIntent).toBe("toggle");
  expect(plan(direct, request, off.replace("false", "true")).writeIntent).toBe("preserve");
  expect(plan(routed, { model: "m" }, off).writeIntent).toBe("preserve");
});

test.each([
  ["tiers.c1 = { provider = 'openai', model = 'm' }", {}, true],
  ["tier_profile = 'openai'", {}, true],
  ["tier_profile = 'gemini'", {}, false],
  ["cross_provider_tiers = true\ntiers.c1 = { provider = 'openai', model = 'm' }", {}, false],
  ["tiers.c1 = { provider = 'openai', model = 'm' }", { routerResetToRecommended: true }, false],
  ["tiers.c1 = { provider = 'openai', model = 'm' }", { modelRoutingMode: "direct" }, false],
])(
  "a router with %s and %j is switched on for Gemini only with tiers that it can call",
  (router, more, isRefused) => {
    const gemini = normalizeDesktopCredential({ provider: "gemini", modelRoutingMode: "direct" });
    const config = `[llm]\nprovider = "gemini"\n[tervane_router]\nenabled = false\n${router}`;
    const run = () => plan(gemini, { modelRoutingMode: "tervane_router", ...more }, config);
    if (isRefused) expect(run).toThrow("Saved Router tiers use another provider.");
    else expect(run).not.toThrow();
  },
);

test.each([
  [{ provider: "openai" }, { apiKey: "" }, "API key is required."],
  [{ provider: "ollama" }, {}, "Model is required."],
  [{ provider: "ollama", model: "m", searchProvider: "exa" }, {}, "Exa search API key is required."],
])("%j with %j is incomplete", (request, keys, message) => {
  const all = { apiKey: "k", searchApiKey: "", ...keys };
  expect(() => assertDesktopSettingsComplete(plan(null, request), all)).toThrow(message);
});

const file = (provider: string, model: string, more = "") =>
  `[llm]\nprovider = "${provider}"\nmodel = "${model}"\nbase_url = "https://file"\n${more}`;
const tier = (provider: string) => `[tervane_router.tiers.c1]\nprovider = "${provider}"\nmodel = "m"\n`;
const BOUND = `[tervane_router]\npreset_binding = "follow_primary"\n`;
const own = { model: "own", baseUrl: "https://file" };

test.each<[string, typeof routed | null, string, object, object]>([
  ["an import", routed, file("openrouter", "own"), {}, { ...own, modelRoutingMode: "tervane_router" }],
  ["one without a router", routed, file("anthropic", "own"), {}, { ...own, modelRoutingMode: "direct" }],
  [
    "one with routes of its own",
    direct,
    file("openrouter", "own", tier("openrouter")),
    {},
    { ...own, routerTiers: { c1: { provider: "openrouter", model: "m" } } },
  ],
  [
    "a page's whole form",
    routed,
    file("openrouter", "own", tier("openrouter")),
    {
      model: "own",
      modelRoutingMode: "tervane_router",
      routerTiers: { c1: { provider: "openrouter", model: "m" } },
    },
    { ...own, routerTiers: { c1: { model: "m" } } },
  ],
  [
    "a change of nothing but the provider",
    { ...routed, baseUrl: "https://file" },
    file("gemini", routed.model, `${BOUND}${tier("openai")}`),
    {},
    {
      model: "gemini-3.5-flash",
      baseUrl: expect.stringContaining("googleapis"),
      routerTiers: { c1: { provider: "gemini" } },
    },
  ],
  [
    "the same for one that has no router",
    { ...direct, baseUrl: "https://file" },
    file("anthropic", direct.model, `${BOUND}${tier("openai")}`),
    {},
    { model: "claude-sonnet-4-5", modelRoutingMode: "direct" },
  ],
  ["no credential at all", null, file("openai", "own"), {}, own],
  [
    "no credential and a page's whole form",
    null,
    file("openai", "own"),
    { modelRoutingMode: "tervane_router", routerTiers: routed.routerTiers },
    own,
  ],
])("after %s, the file tells of its service", (_what, saved, config, more, expected) => {
  const { provider } = config.match(/provider = "(?<provider>\w+)"/)?.groups ?? {};
  expect(plan(saved, { provider, ...more }, config).fields).toMatchObject(expected);
});

test("a file without routes gets those of the provider that is chosen, also when its router was switched off before", () => {
  const ladder = { c1: { provider: "gemini" } };
  for (const saved of [null, direct]) {
    const config = file("openai", "own", "[tervane_router]\nenabled = true\n");
    const { fields, primaryChange } = plan(saved, { provider: "gemini" }, config);
    expect(fields).toMatchObject({ modelRoutingMode: "tervane_router", routerTiers: ladder });
    expect(primaryChange?.routerLines).toContain("[tervane_router.tiers.c1]");
  }
  // Earlier versions could leave a credential without tiers.
  const stuck = {
    ...normalizeDesktopCredential({ provider: "gemini", modelRoutingMode: "direct" }),
    routerTiers: {},
  };
  const off = file("gemini", "own", "[tervane_router]\nenabled = false\n");
  const { fields } = plan(stuck, { modelRoutingMode: "tervane_router" }, off);
  expect(fields).toMatchObject({ routerTiers: ladder });
  // A service without a ladder can be chosen, too.
  const local = plan(null, { provider: "ollama", model: "m" }, file("anthropic", "own"));
  expect(local.fields).toMatchObject({ provider: "ollama", model: "m", modelRoutingMode: "direct" });
});

test("whoever ends an ensemble, or goes back to the file's provider, gets no routes of another one", () => {
  const foreign = tier("openrouter");
  const cindervault = normalizeDesktopCredential({
    provider: "cindervault",
    model: "own",
    modelRoutingMode: "llm_ensemble",
    routerTiers: { c1: { provider: "openrouter", model: "m" } },
  });
  const config = file("cindervault", "own", `${foreign}[llm_ensemble]\nenabled = true\n`);
  const request = { modelRoutingMode: "tervane_router" };
  expect(() => plan(cindervault, request, config)).toThrow("Saved Router tiers use another provider.");
  expect(() => plan(routed, { provider: "cindervault", ...request }, config)).toThrow("Saved Router tiers");
  expect(plan(cindervault, { searchProvider: "brave" }, config).fields.model).toBe("own");
  // Another change gets none either, when the file has another provider's routes.
  const imported = (router: string) => () =>
    plan(direct, { searchProvider: "brave" }, file("openrouter", "own", router + foreign)).fields;
  expect(imported("")).toThrow("Saved Router tiers");
  expect(imported(BOUND)()).toMatchObject({
    provider: "openai",
    routerTiers: { c1: { provider: "openai" } },
  });
  const reset = { ...request, routerResetToRecommended: true };
  expect(plan(cindervault, reset, config).fields.routerTiers).toMatchObject({
    c1: { provider: "cindervault" },
  });
});
