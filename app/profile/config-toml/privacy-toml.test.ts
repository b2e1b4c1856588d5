import { expect, test } from "vitest";
import { parseDesktopNetworkObservabilityPrivacyConfig, privacyConfigTomlLines } from "./privacy-toml.ts";

test.each<[string, boolean | null]>([
  ["", null],
  ["disable_network_observability = true", null],
  ["[llm]\ndisable_network_observability = true", null],
  ["[privacy.more]\ndisable_network_observability = true", null],
  ["[privacy]\ndisable_network_observability = true", true],
  ["[privacy] # my choice\r\ndisable_network_observability = true\r\n", true],
  ["['privacy']\n\"disable_network_observability\" = true", true],
  ["[privacy]\nDISABLE_NETWORK_OBSERVABILITY = True", true],
  ["privacy.disable_network_observability = true\n[llm]", true],
  ["privacy = { disable_network_observability = true }", true],
  ["privacy = { disable_network_observability = 'false' }", true],
  ["privacy = { disable_network_observability = ", true],
  ["[privacy]\ndisable_network_observability =", true],
  ["a = [1,\n[privacy]\ndisable_network_observability = true", true],
  ['[privacy]\ndisable_network_observability = "false"', true],
  ["[privacy]\ndisable_network_observability = false # on again", false],
  ["privacy = { disable_network_observability = false }", false],
  ["[x]\na = '''\n[privacy]\ndisable_network_observability = true\n'''", null],
])("%j switches network reporting off: %s", (raw, expected) => {
  expect(parseDesktopNetworkObservabilityPrivacyConfig(raw)).toBe(expected);
});

test.each([
  ["[privacy]\nproduct_analytics_enabled = false"],
  ["privacy.product_analytics_enabled = false"],
  ["privacy = { product_analytics_enabled = false }"],
])("a declined consent in %j survives a save", (existing) => {
  expect(privacyConfigTomlLines({ disableNetworkObservability: false }, existing, null)).toEqual([
    "",
    "[privacy]",
    "disable_network_observability = false",
    "product_analytics_enabled = false",
  ]);
});
