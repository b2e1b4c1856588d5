import { expect, test } from "vitest";
import { type PrivacyRefusal, refusalsIn, withRefusals } from "./privacy-refusals.ts";
import { parseToml } from "./toml-text.ts";

test.each<[string, readonly PrivacyRefusal[]]>([
  ["[privacy]\ndisable_network_observability = true", ["network_reporting"]],
  [
    "privacy = { disable_network_observability = 'no', product_analytics_enabled = true }",
    ["network_reporting"],
  ],
  [
    "[privacy]\nreliability_diagnostics_enabled = 1\nproduct_analytics_enabled = false",
    ["reliability", "growth"],
  ],
  ["[llm]\ndisable_network_observability = true", []],
  // Damaged texts: the damage is in the refusal itself, before it, or after it.
  [
    "[privacy]\ndisable_network_observability = True\nproduct_analytics_enabled = False",
    ["network_reporting", "growth"],
  ],
  ["list = [1,\n[privacy\nDisable_network_observability=true#", ["network_reporting"]],
  ["privacy = { 'product_analytics_enabled' = false, disable_network_observability = False", ["growth"]],
  ["[privacy]\ndisable_network_observability = False\nreliability_diagnostics_enabled = True", []],
  ["[privacy]\n# disable_network_observability = true\nmy_disable_network_observability = true\n[llm", []],
  ["[llm", []],
])("%j refuses %j", (text, expected) => {
  expect(refusalsIn(text)).toEqual(expected);
});

test.each([
  "",
  "a = 1 # mine\r\n[privacy] # mine\r\ndisable_network_observability = false\r\nown = 1\r\n[llm]\r\n",
  "[privacy]\ndisable_network_observability = true\nreliability_diagnostics_enabled = true",
  "[privacy.more]\na = 1",
  "privacy.own = 1\nprivacy.more.a = 1\nb = '''\nprivacy = 1\n'''\n[llm]\nprovider = 'x'",
  "privacy = { disable_network_observability = false, own = 1 }\nb = 1",
])("%j takes over what was refused, and keeps all else", (text) => {
  const kept = withRefusals(text, ["network_reporting", "growth"]);
  const { privacy, ...others } = parseToml(text);
  const refused = { disable_network_observability: true, product_analytics_enabled: false };
  expect(parseToml(kept)).toEqual({ ...others, privacy: { ...(privacy as object), ...refused } });
  expect(withRefusals(kept, ["network_reporting"])).toBe(kept);
});
