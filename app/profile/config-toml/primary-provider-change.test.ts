import { expect, test } from "vitest";
import { defaultRouterTiers } from "../catalogs/router-tiers.ts";
import { routerModeForModelRoutingMode } from "../catalogs/routing-modes.ts";
import { normalizeDesktopCredential } from "../credential/desktop-credential.ts";
import {
  type DesktopPrimaryProviderChangeOptions,
  prepareDesktopPrimaryProviderChange,
} from "./primary-provider-change.ts";
import { parseToml } from "./toml-text.ts";

const defaultTiers = defaultRouterTiers("openai", "recommended");

function change(existingRaw: string, options: Partial<DesktopPrimaryProviderChangeOptions> = {}) {
  const result = prepareDesktopPrimaryProviderChange({
    existingRaw,
    provider: "openai",
    defaultTiers,
    requestedRouter: {
      routerMode: "recommended",
      routerDefaultTier: "c1",
      routerTiers: defaultTiers,
      writeIntent: "preserve",
    },
    ...options,
  });
  if (!result) return null;
  const lines = [...result.routerPreamble, ...result.routerLines, ...result.ensembleLines];
  return { ...result, written: parseToml(lines.join("\n")) };
}

const LLM = '[llm]\nprovider = " Zhipu "\n';
const CUSTOM = `${LLM}[tervane_router]\n[tervane_router.tiers.c1]\nprovider = "zhipu"\nmodel = "m"\nlimit = 7\n`;
const FOREIGN = "Saved Router tiers use another provider.";

test("a file that names this provider already, or none, is no change", () => {
  expect(change('llm.provider = "OpenAI"')).toBeNull();
  expect(change("[tervane_router]")).toBeNull();
});

test("a ladder that follows the provider is replaced, and unknown keys stay exact", () => {
  const saved = `tervane_router = { preset_binding = "follow_primary", own = 2.0, tier_profile = "zhipu", big = 9007199254740993 }
${LLM}[llm_ensemble]
members = [{ model = "m", weight = 1 }]`;
  const result = change(saved);
  expect(result).toMatchObject({
    expectedConfig: saved,
    modelRoutingMode: "tervane_router",
    routerPreamble: [],
    router: { routerMode: "recommended", routerDefaultTier: "c1" },
  });
  expect(result?.routerLines).toContain("own = 2.0");
  expect(result?.written).toMatchObject({
    tervane_router: { big: 9007199254740993n, enabled: true, tiers: { c3: { model: "gpt-5.5" } } },
    llm_ensemble: { members: [{ model: "m", weight: 1n }] },
  });
  expect(result?.written.tervane_router).not.toHaveProperty("tier_profile");
});

test("a ladder that followed the provider ends with it where the next one has none", () => {
  const saved = CUSTOM.replace("[tervane_router]", '$&\npreset_binding = "follow_primary"');
  const result = change(saved, { provider: "anthropic", defaultTiers: {} });
  expect(result).toMatchObject({
    modelRoutingMode: "direct",
    written: { tervane_router: { enabled: false } },
  });
});

test("a ladder of the user's own is copied, with the switch set when the request says so", () => {
  const result = change(CUSTOM, { requestedMode: "direct" });
  expect(result).toMatchObject({
    modelRoutingMode: "direct",
    router: { routerMode: "disabled", routerTiers: { c1: { model: "m", limit: 7 } } },
    written: { tervane_router: { enabled: false, tiers: { c1: { limit: 7n } } } },
  });
});

test.each<[string, string, Partial<DesktopPrimaryProviderChangeOptions>, string | null]>([
  ["a tier of the old provider", CUSTOM, {}, FOREIGN],
  ["a built-in ladder of the old provider", LLM, {}, FOREIGN],
  ["the router off", CUSTOM.replace("[tervane_router]", "$&\nenabled = false"), {}, null],
  ["tiers across providers", CUSTOM.replace("[tervane_router]", "$&\ncross_provider_tiers = true"), {}, null],
  ["an ensemble instead", `${CUSTOM}[llm_ensemble]\nenabled = true`, {}, null],
  [
    "an ensemble that picks tiers",
    `${CUSTOM}[llm_ensemble]\nenabled = true\nselection_mode = "router_dynamic"`,
    {},
    FOREIGN,
  ],
  [
    "a top tier kept for the ensemble",
    CUSTOM.replace("tiers.c1]", "tiers.c3]\nensemble_enabled = true"),
    {},
    null,
  ],
  [
    "an unknown default tier",
    `${LLM}[tervane_router]\ndefault_tier = "t1"`,
    {},
    "Review the saved Router default tier",
  ],
  ["a file that cannot be read", "[llm]\napi_key = secret", {}, "Saved configuration is invalid; repair it"],
])("a change with %s", (_name, existing, options, message) => {
  const run = () => change(existing, options);
  if (message === null) expect(run()).not.toBeNull();
  else expect(run).toThrow(message);
});

test.each<[string, string, Partial<DesktopPrimaryProviderChangeOptions>, string | undefined]>([
  ["none", "openrouter", { requestedMode: "llm_ensemble" }, "static_openrouter_b5"],
  ["router_dynamic", "cindervault", { requestedMode: "llm_ensemble" }, "static_cindervault_b5"],
  ["static_openrouter_b5", "cindervault", {}, "static_cindervault_b5"],
  ["static_openrouter_b5", "openai", {}, "static_openrouter_b5"],
  ["custom_b5", "openrouter", {}, "custom_b5"],
  ["none", "openrouter", {}, undefined],
])("an ensemble with the mode %s moves to %s with %j as %s", (mode, provider, options, expected) => {
  const saved = mode === "none" ? "" : `selection_mode = "${mode}"`;
  const result = change(`${LLM}[tervane_router]\nenabled = false\n[llm_ensemble]\nenabled = true\n${saved}`, {
    provider,
    ...options,
  });
  expect(result?.written.llm_ensemble).toEqual({
    enabled: true,
    ...(expected && { selection_mode: expected }),
  });
});

test("an ensemble that only the old provider has leaves a credential that can still be read", () => {
  const result = change(`${CUSTOM}[llm_ensemble]\nenabled = true\nselection_mode = "static_openrouter_b5"`);
  expect(result?.written.llm_ensemble).toMatchObject({ enabled: true });
  const modelRoutingMode = result?.modelRoutingMode ?? "direct";
  const routerMode = routerModeForModelRoutingMode(modelRoutingMode, "openai");
  const credential = { provider: "openai", modelRoutingMode, routerMode };
  expect(normalizeDesktopCredential(credential)).toMatchObject({ modelRoutingMode: "tervane_router" });
});
