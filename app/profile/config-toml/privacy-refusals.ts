/** What the user has refused to share. It outlives the file that says so; consent does not. */
import {
  parseDesktopNetworkObservabilityPrivacyConfig,
  persistedDesktopTelemetryConsent,
  withPrivacyChoice,
} from "./privacy-toml.ts";
import { emptyDesktopTelemetryConsent, type TelemetryScopeConsent } from "./telemetry-consent.ts";
import { readTomlTable } from "./toml-scanner.ts";
import { isToml } from "./toml-text.ts";

const TABLE = "privacy";
/** The keys of the table, each with the one value that allows its kind of reporting. */
const SWITCHES = {
  network_reporting: { key: "disable_network_observability", allows: "false" },
  reliability: { key: "reliability_diagnostics_enabled", allows: "true" },
  growth: { key: "product_analytics_enabled", allows: "true" },
} as const;
export type PrivacyRefusal = keyof typeof SWITCHES;
const REFUSALS = Object.keys(SWITCHES) as PrivacyRefusal[];

/** All refusals that the lists hold, each once. A list may come from a file. */
export function refusalsOf(...lists: readonly unknown[]): PrivacyRefusal[] {
  return REFUSALS.filter((refusal) => lists.some((list) => Array.isArray(list) && list.includes(refusal)));
}

/** In a damaged text, each line that refuses still counts. The damage itself refuses nothing. */
export function refusalsIn(config: string): PrivacyRefusal[] {
  const settings = isToml(config) ? settingsOf(config) : settingsOfDamagedText(config);
  return REFUSALS.filter((refusal) => {
    const { allows, key } = SWITCHES[refusal];
    return settings.some(([name, value]) => name.toLowerCase() === key && value !== allows);
  });
}

type Setting = readonly [name: string, value: string];

function settingsOf(config: string): Setting[] {
  const table = readTomlTable(config, TABLE) ?? {};
  return Object.entries(table).map(([name, value]) => [name, typeof value === "boolean" ? `${value}` : ""]);
}

/** Everything that looks like one of our settings: in a damaged text, headers and brackets tell nothing. */
function settingsOfDamagedText(config: string): Setting[] {
  const keys = REFUSALS.map((refusal) => SWITCHES[refusal].key).join("|");
  const assignments = new RegExp(`(?<![\\w-])(${keys})["']?[ \\t]*=[ \\t]*([^\\s,}]*)`, "gi");
  const text = config.replace(/#.*/g, "");
  return [...text.matchAll(assignments)].map(([, name = "", value = ""]) => [name, value.toLowerCase()]);
}

/** `isDisabled` is what the credential says of network reporting. What can't be understood counts as off. */
export function recordedRefusals(config: string | null, isDisabled: boolean): PrivacyRefusal[] {
  if (config === null) return isDisabled ? ["network_reporting"] : [];
  const isOff = isDisabled || parseDesktopNetworkObservabilityPrivacyConfig(config) === true;
  return refusalsOf(refusalsIn(config), isOff ? ["network_reporting"] : []);
}

/** The `[privacy]` table of a new `config.toml`; no lines when nothing was refused. */
export function refusalTomlLines(refusals: readonly PrivacyRefusal[]): string[] {
  return refusals.length > 0 ? ["", `[${TABLE}]`, ...refusals.map(refusingLine)] : [];
}

function refusingLine(refusal: PrivacyRefusal): string {
  const { allows, key } = SWITCHES[refusal];
  return `${key} = ${allows === "false"}`;
}

/** The text with these refusals in its `[privacy]`. All else stays as it is. */
export function withRefusals(config: string, refusals: readonly PrivacyRefusal[]): string {
  const known = refusalsIn(config);
  if (refusals.every((refusal) => known.includes(refusal))) return config;
  const all = refusalsOf(known, refusals);
  const consent = persistedDesktopTelemetryConsent(config);
  const scope = (name: "reliability" | "growth"): TelemetryScopeConsent =>
    all.includes(name) ? { ...emptyDesktopTelemetryConsent()[name], enabled: false } : consent[name];
  return withPrivacyChoice(config, all.includes("network_reporting"), {
    reliability: scope("reliability"),
    growth: scope("growth"),
  });
}
