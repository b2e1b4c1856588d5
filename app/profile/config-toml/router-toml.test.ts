/*
 * Checks how the router's part of `config.toml` is written anew, copied or switched. The fresh
 * ladder goes through `routerConfigTomlLines` directly, while the copy and switch cases go through
 * `written`, which joins the preamble lines and the table lines as a save would. Several results
 * are parsed again, so that the text is shown to be valid TOML as well as the expected one.
 */
import { expect, test } from "vitest";
import { defaultRouterTiers } from "../catalogs/router-tiers.ts";
import {
  desktopRouterConfigPreambleLines,
  desktopRouterConfigTomlLines,
  type RouterRecord,
  type RouterWriteIntent,
  routerConfigTomlLines,
} from "./router-toml.ts";
import { parseToml } from "./toml-text.ts";

const off: RouterRecord = { routerMode: "disabled", routerDefaultTier: "c1", routerTiers: {} };

/** The router's part of a file after a save that switched it off. */
function written(existing: string, intent: RouterWriteIntent, router = off): string {
  // The preamble must come first: after a table header, a dotted key would belong to that table.
  return [
    ...desktopRouterConfigPreambleLines(router, existing, intent),
    ...desktopRouterConfigTomlLines(router, existing, intent),
  ].join("\n");
}

test("a fresh ladder is written tier by tier", () => {
  const lines = routerConfigTomlLines({
    routerMode: "recommended",
    routerDefaultTier: "c1",
    routerTiers: defaultRouterTiers("cindervault", "recommended"),
    routerPresetBinding: "follow_primary",
  });
  expect(lines.slice(0, 9)).toEqual([
    "[tervane_router]",
    "enabled = true",
    'rollout_phase = "full"',
    'default_tier = "c1"',
    'preset_binding = "follow_primary"',
    "",
    "[tervane_router.tiers.c0]",
    'provider = "cindervault"',
    'model = "qwen3.7-flash"',
  ]);
  const text = lines.join("\n");
  expect(text.match(/^\[tervane_router\.tiers\.\w+\]$/gm)).toHaveLength(5);
  // Five tiers but just two of these lines: a flag or level that a tier leaves undefined gets no
  // line.
  expect(text.match(/^(?:thinking_level|image_only|ensemble_enabled).*$/gm)).toEqual([
    "ensemble_enabled = false",
    "image_only = true",
  ]);
});

test("a tier's own keys are written so that they read back the same", () => {
  // Integers read back as bigints, and the lone surrogate as U+FFFD. The tier's own null is
  // dropped before conversion, whereas a null nested in a value is refused, as the next test
  // shows.
  const own = { "a b": [1, 2.5, "\u007f\ud800"], limits: { max_tokens: 4096, none: {} }, none: null };
  const router = { ...off, routerTiers: { c0: { provider: 'p"\n', model: "m", ...own } } };
  const tier = { provider: 'p"\n', model: "m", "a b": [1n, 2.5, "\u007f\ufffd"] };
  expect(parseToml(routerConfigTomlLines(router).join("\n")).tervane_router).toMatchObject({
    tiers: { c0: { ...tier, limits: { max_tokens: 4096n, none: {} } } },
  });
});

test.each([
  ["a.b", {}, "Router tier name is invalid."],
  ["c0", { limit: Number.NaN }, "Router tier contains a value that cannot be represented in TOML."],
  ["c0", { limit: { a: null } }, "Router tier contains a value that cannot be represented in TOML."],
])("tier %s with %j is refused", (name, own, message) => {
  const routerTiers = { [name]: { provider: "p", model: "m", ...own } };
  expect(() => routerConfigTomlLines({ ...off, routerTiers })).toThrow(message);
});

/**
 * The string in c0 holds a false header and a false switch, and `enabled = 3` in c1 is that tier's
 * own key. None of them may be taken for the router's.
 */
const TABLES = `[a]
x = 1
[tervane_router] # mine
# the old one
enabled = true # on
default_tier = "c2"

[tervane_router.tiers.c0]
model = """
[a]
enabled = true
"""

[b]
[tervane_router.tiers.c1]
enabled = 3

`;

test("copying keeps every line of the router, wherever it stands", () => {
  // The first `replace` can't hit the string in c0, where `[a]` is followed by another line.
  expect(written(TABLES, "preserve")).toBe(TABLES.replace("[a]\nx = 1\n", "").replace("[b]\n", "").trimEnd());
  expect(written("[a]\nx = 1", "preserve")).toBe("");
});

test("switching changes one line of the router's table", () => {
  // The old switch line goes with its comment, and the new one stands directly below the header,
  // above the user's own remark.
  expect(written(TABLES, "toggle")).toBe(
    written(TABLES, "preserve")
      .replace("enabled = true # on\n", "")
      .replace("# mine\n", "# mine\nenabled = false\n"),
  );
});

// The new switch follows the form found: dotted keys get a dotted line, since a header would
// define the table twice, and an inline table is edited inside its braces. Nested tables, strings
// and comments are skipped, so `{ t = { enabled = true }, …, enabled=true }` changes only its last
// member.
test.each([
  [
    "only a tier",
    "[tervane_router.tiers.c0]\na = 1",
    "[tervane_router]\nenabled = false\n\n[tervane_router.tiers.c0]\na = 1",
  ],
  ["nothing", "x = 1", "[tervane_router]\nenabled = false"],
  [
    "dotted keys",
    "'tervane_router'.a = [\n1]\nx = 1",
    "'tervane_router'.a = [\n1]\ntervane_router.enabled = false",
  ],
  ["a dotted switch", 'tervane_router . "enabled" = true # on', 'tervane_router . "enabled" = false # on'],
  ["an empty inline table", "tervane_router = {}", "tervane_router = { enabled = false }"],
  ["an inline table", "tervane_router = { a = 1 } # x", "tervane_router = { enabled = false, a = 1 } # x"],
  [
    "an inline switch",
    "tervane_router = { t = { enabled = true }, s = 'enabled = true, }', enabled=true }",
    "tervane_router = { t = { enabled = true }, s = 'enabled = true, }', enabled=false }",
  ],
  [
    "an inline switch after a list over lines",
    "tervane_router = { a = [ # it's {\n1, 2\n], enabled = true }",
    "tervane_router = { a = [ # it's {\n1, 2\n], enabled = false }",
  ],
])("switching a router that is %s", (_name, existing, expected) => {
  expect(written(existing, "toggle")).toBe(expected);
  expect(parseToml(expected).tervane_router).toMatchObject({ enabled: false });
});

test("a router that is no table cannot be switched", () => {
  expect(() => written("tervane_router = 1", "toggle")).toThrow(
    "Router inline configuration must be a TOML table.",
  );
});
