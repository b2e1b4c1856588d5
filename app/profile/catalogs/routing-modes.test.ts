/*
 * Checks which routing settings go with which provider, as tables of inputs and expected modes.
 * Each table runs its call through one helper that turns a routing conflict into a plain word, so
 * accepted and refused rows can stand side by side. The last test turns to providers that the
 * catalog does not hold.
 */
import { expect, test } from "vitest";
import { normalizeProvider, providerDefaults } from "./provider-catalog.ts";
import {
  type ModelRoutingMode,
  normalizeModelRoutingMode,
  normalizeRouterMode,
  type RouterMode,
  routerModeForModelRoutingMode,
} from "./routing-modes.ts";

const CONFLICT = "conflict";
function outcome(run: () => string): string {
  try {
    return run();
  } catch (error) {
    // Any other failure becomes "?", which no row expects, so a crash cannot pass for a conflict.
    return error instanceof Error && error.name === "DesktopRoutingConfigurationError" ? CONFLICT : "?";
  }
}

test.each([
  ["", "anthropic", "disabled"],
  [undefined, "openai", "recommended"],
  ["recommended", "anthropic", CONFLICT],
  [" OpenRouter-Mix ", "openrouter", "openrouter-mix"],
  ["openrouter-mix", "cindervault", CONFLICT],
  ["custom", "openai", CONFLICT],
])("router mode %j of %s is %s", (raw, provider, expected) => {
  expect(outcome(() => normalizeRouterMode(raw, provider))).toBe(expected);
});

// A stored router mode decides only when no routing mode is named; otherwise the two must agree.
// `llm_ensemble` derives "recommended", so the older "openrouter-mix" beside it passes only by an
// exception of its own.
test.each<[unknown, string, RouterMode | undefined, string]>([
  [undefined, "ollama", undefined, "direct"],
  [undefined, "zhipu", undefined, "tervane_router"],
  [undefined, "openrouter", "openrouter-mix", "llm_ensemble"],
  [undefined, "openai", "disabled", "direct"],
  ["llm_ensemble", "openai", undefined, CONFLICT],
  ["llm_ensemble", "qwen_token_plan", undefined, CONFLICT],
  ["tervane_router", "qwen_token_plan", undefined, "tervane_router"],
  ["llm_ensemble", "openrouter", "openrouter-mix", "llm_ensemble"],
  ["llm_ensemble", "openrouter", "recommended", "llm_ensemble"],
  ["direct", "openai", "recommended", CONFLICT],
  ["tervane_router", "openrouter", "openrouter-mix", CONFLICT],
  ["router", "openai", undefined, CONFLICT],
])("routing mode %j of %s, stored router mode %s, is %s", (raw, provider, routerMode, expected) => {
  expect(outcome(() => normalizeModelRoutingMode(raw, provider, routerMode))).toBe(expected);
});

test.each<[ModelRoutingMode, string, string]>([
  ["direct", "anthropic", "disabled"],
  ["llm_ensemble", "cindervault", "recommended"],
  ["tervane_router", "anthropic", CONFLICT],
])("%s of %s is stored as router mode %s", (mode, provider, expected) => {
  expect(outcome(() => routerModeForModelRoutingMode(mode, provider))).toBe(expected);
});

test("a provider outside the catalog keeps its id and takes OpenRouter's values, but not its router", () => {
  expect(normalizeProvider(" Mine ")).toBe("mine");
  expect(normalizeProvider("")).toBe("openrouter");
  // Plain objects inherit a `constructor`, so a lookup that took inherited keys would find a
  // function here instead of nothing.
  expect(providerDefaults("constructor")).toMatchObject({
    apiKeyEnv: "OPENROUTER_API_KEY",
    routerSupported: false,
  });
});
