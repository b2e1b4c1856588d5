/*
 * Renders `config.toml` from a credential and an existing text, then compares either the exact
 * text or its parsed values. Exact text is used where layout and comments matter, parsed values
 * where only the meaning does. Most tests go through one helper with a fixed OpenAI credential and
 * a profile without candidates, and override only what they are about. They cover a new file, one
 * full of foreign content, a damaged one, the unconfigured seed, the state folder, privacy and the
 * ensemble.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { normalizeDesktopCredential } from "../credential/desktop-credential.ts";
import {
  type InspectedProfile,
  isUnconfiguredDesktopConfig,
  renderDesktopConfigAfterPreflight,
  renderUnconfiguredDesktopConfig,
} from "./config-toml.ts";
import { emptyDesktopTelemetryConsent } from "./telemetry-consent.ts";
import { parseToml } from "./toml-text.ts";

/**
 * Without a state candidate no `state_dir` line is written, so this made-up path stays out of the
 * expected text.
 */
const profile = { home: "/profile", candidates: [] };
// Read twice, as a stored credential is: then every tier carries its flags.
const openai = normalizeDesktopCredential(
  normalizeDesktopCredential({ provider: "openai", routerPresetBinding: "follow_primary" }),
);

function render(existing: string | null, credential = openai, found: InspectedProfile = profile): string {
  return renderDesktopConfigAfterPreflight(existing, { credential, defaultLocale: "en" }, found);
}

test("the first file of a profile", () => {
  const text = render(null);
  // The tiers from c1 on are cut to "…". The lookahead leaves the blank line and the ensemble
  // header in place, so the order of the tables is still checked.
  expect(text.replace(/\n\[tervane_router\.tiers\.c1\][\s\S]*?(?=\n\n\[llm_ensemble\])/, "…")).toBe(
    `search_provider = "duckduckgo"

[llm]
provider = "openai"
model = "gpt-5.4-mini"
api_key_env = "OPENAI_API_KEY"
base_url = "https://api.openai.com/v1"

[tervane_router]
enabled = true
rollout_phase = "full"
default_tier = "c1"
preset_binding = "follow_primary"

[tervane_router.tiers.c0]
provider = "openai"
model = "gpt-5.4-nano"
description = "OpenAI fast route: GPT-5.4 Nano for simple and low-latency work."
image_only = false
thinking_level = "none"
…

[llm_ensemble]
enabled = false

[sandbox]
run_mode = "full"

[control_ui]
enabled = true
base_path = "/control"
default_locale = "en"
`,
  );
});

/**
 * Full of traps for a line scanner: headers inside an array and inside multi-line strings, owned
 * tables written as inline tables or dotted keys, and an integer above 2^53 that a plain number
 * would round. `["llm.other"]` is one quoted key, not a child of `llm`, so it must survive while
 * `[llm.extra]` goes.
 */
const LIVED_IN = `# Written by hand
llm_request_timeout_seconds = 9007199254740993
search_provider = "brave"
search_api_key_env = "BRAVE_SEARCH_API_KEY"
paths = [
  # [not a header]
  "a", "b]",
]
mcp.defaults.retries = 2
motd = """
[llm]
search_provider = "no"
\\""""""
llm_ensemble = { enabled = true }
privacy = { product_analytics_enabled = false }
control_ui.default_locale = 'zh-TW'

[llm] # the old service
provider = "openai"
[llm.extra]
gone = true

# One server a table
[[mcp.servers]]
name = "one" # keep
started = 2025-01-05T10:00:00
prompt = '''
[tervane_router]
enabled = false
'''

[tervane_router]
enabled = true
own_key = 1.0

[[mcp.servers]]
name = "two"

["llm.other"]
kept = true

`;

test.each([
  ["LF", LIVED_IN],
  ["CRLF", LIVED_IN.replaceAll("\n", "\r\n")],
])("a lived-in file with %s keeps all that is not the desktop's", (_name, existing) => {
  const text = render(existing);
  // Parsed from the LF text for both rows, so carriage returns inside the multi-line strings must
  // be gone as well.
  const before = parseToml(LIVED_IN);
  // The router's table stays in `foreign`: the helper names no write intent, and the default
  // "preserve" keeps the table as the user had it, `own_key` included.
  const { llm, llm_ensemble, privacy, control_ui, search_provider, search_api_key_env, ...foreign } = before;
  expect(text).not.toContain("\r");
  expect(parseToml(text)).toEqual({
    ...foreign,
    search_provider: "duckduckgo",
    llm: {
      provider: "openai",
      model: "gpt-5.4-mini",
      api_key_env: "OPENAI_API_KEY",
      base_url: "https://api.openai.com/v1",
    },
    llm_ensemble: { enabled: false },
    privacy: { disable_network_observability: false, product_analytics_enabled: false },
    control_ui: { enabled: true, base_path: "/control", default_locale: "zh-Hans" },
  });
  // Parsed values cannot show comments, so their survival is checked in the text.
  expect(text).toContain('\n# One server a table\n[[mcp.servers]]\nname = "one" # keep\n');
  // Saving again must change nothing; otherwise blank lines or comments could pile up with each
  // commit.
  expect(render(text)).toBe(text);
});

test("a damaged file is refused: a table of the user's could be lost in it", () => {
  // Anchored at both ends, so the message cannot carry any of the file's content, such as the
  // value of `key`.
  expect(() => render("a = [1, 2\n[mcp]\nkey = 'secret'")).toThrow(
    /^Saved configuration is invalid; repair it before saving settings\.$/,
  );
});

test("a profile counts as new until somebody has chosen a service or a router, whatever else was changed", () => {
  const seed = renderUnconfiguredDesktopConfig("fr");
  expect(parseToml(seed)).toMatchObject({
    llm: { provider: "", api_key: "" },
    tervane_router: { enabled: false },
    control_ui: { default_locale: "fr" },
  });
  const isNew = (text: string) => isUnconfiguredDesktopConfig(parseToml(text));
  expect(isNew(`${seed}\n[mcp]\nkey = 1`)).toBe(true);
  // `$&` puts the matched header back, so the new key lands inside the router's table. One key
  // besides `enabled = false` is enough to count as a choice.
  expect(isNew(seed.replace("[tervane_router]\n", "$&default_tier = 'c2'\n"))).toBe(false);
  expect(isNew(seed.replace('provider = ""', 'provider = "openai"'))).toBe(false);
  // The seed's sandbox table is carried over as a foreign one, and its "fr" wins over the helper's
  // default "en".
  expect(parseToml(render(seed))).toMatchObject({
    llm: { provider: "openai" },
    sandbox: { run_mode: "full" },
    control_ui: { default_locale: "fr" },
  });
});

test("the state folder is named when the engine found it in the home, unless the user named one", () => {
  const home = mkdtempSync(join(tmpdir(), "pellowmarsh-config-"));
  try {
    const candidate = { kind: "state", exists: true, valid: true, configured: false };
    const found = { home, candidates: [{ ...candidate, path: join(home, "x", "..", "state") }] };
    const renderAt = (existing: string) => parseToml(render(existing, openai, found)).state_dir;
    expect(renderAt("")).toBe(join(home, "state"));
    // The quoted key must be recognised as `state_dir`; otherwise a second line would define the
    // same key twice.
    expect(renderAt('"state_dir" = "/mine"')).toBe("/mine");
  } finally {
    rmSync(home, { recursive: true });
  }
});

test("network reporting: an opt-out is written, and a change of the switch alone resets the consent", () => {
  const existing = "[privacy]\nreliability_diagnostics_enabled = false";
  const credential = { ...openai, disableNetworkObservability: true };
  expect(parseToml(render("", credential)).privacy).toEqual({ disable_network_observability: true });
  expect(parseToml(render("")).privacy).toBeUndefined();
  const reset = emptyDesktopTelemetryConsent();
  // The override takes the place of what the file says, so the refusal in `existing` does not come
  // back.
  const change = { credential: openai, defaultLocale: "en", consentOverride: reset } as const;
  const text = renderDesktopConfigAfterPreflight(existing, change, profile);
  expect(parseToml(text).privacy).toBeUndefined();
});

test("the ensemble is written only where the provider has one", () => {
  const ensemble = { ...openai, modelRoutingMode: "llm_ensemble" as const };
  // An ensemble credential takes its selection mode from the catalog row of its provider; a
  // provider without one makes the render throw instead of writing a table without a mode.
  expect(parseToml(render("", { ...ensemble, provider: "openrouter" })).llm_ensemble).toEqual({
    enabled: true,
    selection_mode: "static_openrouter_b5",
  });
  expect(() => render("", ensemble)).toThrow("LLM Ensemble is not supported for provider openai.");
});
