/**
 * The `[privacy]` table of `config.toml`: whether network reporting is switched off, and the lines that a regenerated
 * file gets. An opt-out counts in every form in which the file can hold it.
 */
import type { DesktopCredential } from "../credential/desktop-credential.ts";
import {
  type DesktopTelemetryConsent,
  desktopPrivacyTomlLines,
  parseDesktopTelemetryConsent,
  SCOPED_KEYS,
} from "./telemetry-consent.ts";
import { desktopTomlStructure, readTomlTable, withTomlTable } from "./toml-scanner.ts";
import { isToml, parseToml, tomlTableLines, tomlTableOf } from "./toml-text.ts";

const TABLE = "privacy";
const SWITCH = "disable_network_observability";

/** True when network reporting is switched off, null when the file says nothing. What can't be understood means off. */
export function parseDesktopNetworkObservabilityPrivacyConfig(raw: string): boolean | null {
  let section: string | null = null;
  const settings: boolean[] = [];
  for (const line of desktopTomlStructure(raw)) {
    section = line.section ?? section;
    if (line.key === null) continue;
    const path = section === null ? line.key : `${section}\0${line.key}`;
    const [table, key, ...below] = path.split("\0");
    if (table !== TABLE || below.length > 0) continue;
    if (key === undefined) {
      const inline = readTomlTable(raw, TABLE);
      if (inline === null) return true;
      const name = Object.keys(inline).find(isSwitch);
      if (name !== undefined) settings.push(inline[name] !== false);
    } else if (isSwitch(key)) {
      const value = line.text.slice(line.valueStart).replace(/#.*$/, "");
      settings.push(value.trim().toLowerCase() !== "false");
    }
  }
  if (settings.length > 0) return settings.includes(true);
  // In a damaged file, an open list or string can hide the whole table.
  return isToml(raw) ? null : true;
}

function isSwitch(key: string): boolean {
  return key.toLowerCase() === SWITCH;
}

/** The consent that the file records, also where its table is written with dotted keys or inline. */
export function persistedDesktopTelemetryConsent(raw: string | null): DesktopTelemetryConsent {
  const table = raw === null ? null : readTomlTable(raw, TABLE);
  return parseDesktopTelemetryConsent(table ? tomlTableLines(TABLE, table).join("\n") : raw);
}

/** No lines when nobody ever made a choice. Other keys of an existing table are dropped. */
export function privacyConfigTomlLines(
  credential: Pick<DesktopCredential, "disableNetworkObservability">,
  existing: string | null,
  consentOverride: DesktopTelemetryConsent | null,
): string[] {
  const isDisabled = credential.disableNetworkObservability;
  const consent = consentOverride ?? persistedDesktopTelemetryConsent(existing);
  const hasChoice =
    isDisabled ||
    consent.reliability.enabled !== null ||
    consent.growth.enabled !== null ||
    (existing !== null && parseDesktopNetworkObservabilityPrivacyConfig(existing) !== null);
  return desktopPrivacyTomlLines(isDisabled, consent, hasChoice);
}

/**
 * The whole file with another choice of what is reported, and nothing else changed: every other line keeps its bytes, and other
 * keys of the table their values, in whatever form the table stood there.
 */
export function withPrivacyChoice(
  raw: string,
  isDisabled: boolean,
  consent: DesktopTelemetryConsent,
): string {
  const chosen = parseToml(desktopPrivacyTomlLines(isDisabled, consent, true).join("\n"))[TABLE];
  const others = Object.entries(readTomlTable(raw, TABLE) ?? {}).filter(
    ([key]) => !isSwitch(key) && !SCOPED_KEYS.has(key),
  );
  return withTomlTable(raw, TABLE, { ...tomlTableOf(chosen), ...Object.fromEntries(others) });
}
