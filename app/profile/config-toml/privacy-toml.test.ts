import { expect, test } from "vitest";
import {
  parseDesktopNetworkObservabilityPrivacyConfig,
  privacyConfigTomlLines,
  withPrivacyChoice,
} from "./privacy-toml.ts";
import { emptyDesktopTelemetryConsent } from "./telemetry-consent.ts";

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

const OFF = "[privacy]\ndisable_network_observability = true\n";

test.each([
  ["", OFF],
  ["[llm]\nmodel = 'm'", `[llm]\nmodel = 'm'\n\n${OFF}`],
  ["# a\r\n[llm] # b\r\n", `# a\r\n[llm] # b\r\n\r\n${OFF.replaceAll("\n", "\r\n")}`],
  [
    "[privacy] # c\nproduct_analytics_enabled = true\nmine = [\n  1,\n]\n\n# of the next\n[llm]\n",
    `${OFF}mine = [ 1 ]\n\n# of the next\n[llm]\n`,
  ],
  [
    "privacy.DISABLE_network_observability = false\na = '''\n[privacy]\n'''\n",
    `a = '''\n[privacy]\n'''\n\n${OFF}`,
  ],
  ["privacy = { mine = 1 }\n[llm]\n", `[llm]\n\n${OFF}mine = 1\n`],
])("a refusal changes nothing else in %j", (raw, expected) => {
  expect(withPrivacyChoice(raw, true, emptyDesktopTelemetryConsent())).toBe(expected);
});
