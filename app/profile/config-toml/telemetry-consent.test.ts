/*
 * Checks how telemetry consent is read from `[privacy]`, resolved into what really holds, and
 * written back. One grant, made from a payload at a fixed time, serves the writing tests.
 * Importing is checked on whole texts, line ends included.
 */
import { expect, test } from "vitest";
import {
  applyDesktopTelemetryConsentPayload,
  desktopPrivacyTomlLines,
  emptyDesktopTelemetryConsent,
  parseDesktopTelemetryConsent,
  replaceDesktopTelemetryConsentInPrivacy,
  resolveDesktopTelemetryConsent,
} from "./telemetry-consent.ts";

const NOW = "2025-01-05T10:00:00.000Z";
/**
 * Only a real boolean is a choice. The string "true" leaves growth unset, so the tests below
 * expect no `product_analytics` lines.
 */
const granted = applyDesktopTelemetryConsentPayload(
  emptyDesktopTelemetryConsent(),
  { reliabilityDiagnosticsEnabled: true, productAnalyticsEnabled: "true" },
  NOW,
);

// No choice leaves both scopes on, while declining one turns both off. `TRUE` is read as a grant,
// yet the resolver compares the exact text and so declines. Dotted keys and sub-tables of
// `privacy` also decline, but text inside a string has no effect.
test.each([
  [null, false, true],
  ["[privacy] # mine\nproduct_analytics_enabled = false", false, false],
  ["[privacy]\nreliability_diagnostics_enabled = TRUE", false, false],
  ["privacy.x = 1", false, false],
  ["[ 'privacy'.more ]", false, false],
  ["[llm]\nproduct_analytics_enabled = false", false, true],
  ['text = """\n[privacy]\nproduct_analytics_enabled = false\nprivacy = 1\n"""', false, true],
  [null, true, false],
])("with %j and network reporting off %s, both scopes are on: %s", (text, isDisabled, expected) => {
  const consent = parseDesktopTelemetryConsent(text);
  const { reliability, growth } = resolveDesktopTelemetryConsent(text, isDisabled, consent);
  expect([reliability.enabled, growth.enabled]).toEqual([expected, expected]);
});

test("a grant reads back as it was written", () => {
  const lines = desktopPrivacyTomlLines(false, granted, true);
  expect(lines).toEqual([
    "",
    "[privacy]",
    "disable_network_observability = false",
    "reliability_diagnostics_enabled = true",
    'reliability_notice_version = "reliability-v1"',
    `reliability_consented_at_utc = "${NOW}"`,
  ]);
  expect(parseDesktopTelemetryConsent(lines.join("\n"))).toEqual(granted);
  expect(desktopPrivacyTomlLines(false, emptyDesktopTelemetryConsent(), false)).toEqual([]);
});

test("an imported file keeps everything but the consent", () => {
  const text = [
    "a = 1",
    "[privacy]",
    "disable_network_observability = false",
    "reliability_diagnostics_enabled = false",
    "",
    "[llm]",
    "",
  ].join("\r\n");
  // Kept keys come first, then the new consent lines, then one blank line before the next table.
  // The CRLF line ends stay.
  expect(replaceDesktopTelemetryConsentInPrivacy(text, granted)).toBe(
    [
      "a = 1",
      "[privacy]",
      "disable_network_observability = false",
      "reliability_diagnostics_enabled = true",
      'reliability_notice_version = "reliability-v1"',
      `reliability_consented_at_utc = "${NOW}"`,
      "",
      "[llm]",
      "",
    ].join("\r\n"),
  );
  expect(() => replaceDesktopTelemetryConsentInPrivacy("privacy = {}", granted)).toThrow();
  // A text of several lines may hold what looks like a header.
  const note = 'note = """\n[privacy]\n"""\n';
  // The match in the string is at index 1 and the real header at index 3; the new lines must
  // follow the second.
  expect(replaceDesktopTelemetryConsentInPrivacy(`${note}[privacy]\na = 1\n`, granted)).toMatch(
    /^note = """\n\[privacy\]\n"""\n\[privacy\]\na = 1\nreliability_diagnostics_enabled = true\n/,
  );
});
