/**
 * The router's part of `config.toml`: written anew from a ladder, or copied line by line with nothing changed but its
 * switch, since the Control UI edits it too.
 */
import {
  KNOWN_TIER_KEYS,
  ROUTER_TIER_NAME,
  type RouterTier,
  type RouterTierLadder,
} from "../catalogs/router-tiers.ts";
import {
  normalizeRouterPresetBinding,
  type RouterMode,
  type RouterPresetBinding,
} from "../catalogs/routing-modes.ts";
import {
  desktopTomlStructure,
  type TomlLine,
  tomlPathRoot,
  tomlPreamble,
  tomlStringEnd,
} from "./toml-scanner.ts";
import { tomlString, tomlValue } from "./toml-text.ts";

export const ROUTER_TABLE = "tervane_router";

/** What a save does with the router's lines: write them anew, change only the switch, or copy them. */
export type RouterWriteIntent = "replace" | "toggle" | "preserve";

export interface RouterRecord {
  /** "custom" means that the ladder is the user's own; it is never stored. */
  readonly routerMode: RouterMode | "custom";
  readonly routerDefaultTier: string;
  readonly routerTiers: RouterTierLadder;
  readonly routerPresetBinding?: RouterPresetBinding;
}

function isSwitchedOn(router: RouterRecord): boolean {
  return router.routerMode !== "disabled";
}

/** The whole subtree. A ladder that is switched off is written too, so that switching it on finds it again. */
export function routerConfigTomlLines(router: RouterRecord): string[] {
  const binding = normalizeRouterPresetBinding(router.routerPresetBinding);
  const lines = [
    `[${ROUTER_TABLE}]`,
    `enabled = ${isSwitchedOn(router)}`,
    'rollout_phase = "full"',
    `default_tier = ${tomlString(router.routerDefaultTier)}`,
  ];
  if (binding) lines.push(`preset_binding = ${tomlString(binding)}`);
  for (const [name, tier] of Object.entries(router.routerTiers)) {
    if (!ROUTER_TIER_NAME.test(name)) throw new Error("Router tier name is invalid.");
    if (!tier.provider || !tier.model) continue;
    lines.push("", `[${ROUTER_TABLE}.tiers.${name}]`, ...tierLines(tier));
  }
  return lines;
}

function tierLines(tier: RouterTier): string[] {
  const assignments: [string, unknown][] = [
    ["provider", tier.provider],
    ["model", tier.model],
    ["description", tier.description || undefined],
    ["image_only", tier.imageOnly],
    ["thinking_level", tier.thinkingLevel || undefined],
    ["ensemble_enabled", tier.ensembleEnabled],
    ["ensemble_selection_mode", tier.ensembleSelectionMode || undefined],
    ...Object.entries(tier)
      .filter(([key]) => !KNOWN_TIER_KEYS.has(key))
      .map(([key, value]): [string, unknown] => [tomlString(key), value]),
  ];
  return assignments
    .filter(([, value]) => value !== undefined && value !== null)
    .map(([key, value]) => {
      const text = tomlValue(value);
      if (text === undefined) {
        throw new Error("Router tier contains a value that cannot be represented in TOML.");
      }
      return `${key} = ${text}`;
    });
}

/** The router's lines before the first table header, where it may stand as dotted keys or as an inline table. */
export function desktopRouterConfigPreambleLines(
  router: RouterRecord,
  existing: string | null,
  intent: RouterWriteIntent = "preserve",
): string[] {
  if (existing === null || intent === "replace") return [];
  const kept = tomlPreamble(existing).filter(isRouterStatement);
  if (intent === "preserve" || kept.length === 0) return kept.flat().map(({ text }) => text);
  const isOn = isSwitchedOn(router);
  let hasSwitch = false;
  const lines = kept.flatMap((statement) => {
    const switched = switchedStatement(statement, isOn);
    if (switched === null) return statement.map(({ text }) => text);
    hasSwitch = true;
    return switched.split("\n");
  });
  return hasSwitch ? lines : [...lines, `${ROUTER_TABLE}.enabled = ${isOn}`];
}

/** The router's tables, wherever they stand between others. */
export function desktopRouterConfigTomlLines(
  router: RouterRecord,
  existing: string | null,
  intent: RouterWriteIntent = "preserve",
): string[] {
  if (existing === null || intent === "replace") return routerConfigTomlLines(router);
  const switchLine = `enabled = ${isSwitchedOn(router)}`;
  const lines: string[] = [];
  let section: string | null = null;
  let hasRoot = false;
  let isOldSwitch = false;
  for (const line of desktopTomlStructure(existing)) {
    section = line.section ?? section;
    if (section === null || tomlPathRoot(section) !== ROUTER_TABLE) continue;
    if (!line.startsInValue) {
      isOldSwitch = intent === "toggle" && section === ROUTER_TABLE && line.key === "enabled";
    }
    if (!isOldSwitch) lines.push(line.text);
    if (line.section === ROUTER_TABLE) {
      hasRoot = true;
      if (intent === "toggle") lines.push(switchLine);
    }
  }
  if (intent === "toggle" && !hasRoot && !tomlPreamble(existing).some(isRouterStatement)) {
    lines.unshift(`[${ROUTER_TABLE}]`, switchLine, "");
  }
  return withoutTrailingBlankLines(lines);
}

export function withoutTrailingBlankLines(lines: readonly string[]): string[] {
  return lines.slice(0, lines.findLastIndex((line) => line.trim() !== "") + 1);
}

function isRouterStatement(statement: readonly TomlLine[]): boolean {
  const key = statement[0]?.key ?? null;
  return key !== null && tomlPathRoot(key) === ROUTER_TABLE;
}

/** The statement with the router's switch set, or null when it does not hold the switch. */
function switchedStatement(statement: readonly TomlLine[], isOn: boolean): string | null {
  const [first] = statement;
  const text = statement.map((line) => line.text).join("\n");
  if (first?.key === ROUTER_TABLE) return withInlineSwitch(text, first.valueStart, isOn);
  if (first?.key !== `${ROUTER_TABLE}\0enabled`) return null;
  const comment = /^\s*(?:true|false)(\s*#.*)?$/.exec(text.slice(first.valueStart))?.[1] ?? "";
  return `${text.slice(0, first.valueStart)} ${isOn}${comment}`;
}

function withInlineSwitch(text: string, valueStart: number, isOn: boolean): string {
  const open = text.indexOf("{", valueStart);
  if (open < 0 || text.slice(valueStart, open).trim() !== "") {
    throw new Error("Router inline configuration must be a TOML table.");
  }
  let start = open + 1;
  while (start < text.length) {
    const end = inlineMemberEnd(text, start);
    const assigned = /^\s*(?:enabled|"enabled"|'enabled')\s*=\s*/.exec(text.slice(start, end))?.[0];
    if (assigned) {
      const value = text.slice(start + assigned.length, end);
      const gap = value.slice(value.trimEnd().length);
      return `${text.slice(0, start)}${assigned}${isOn}${gap}${text.slice(end)}`;
    }
    if (text[end] !== ",") break;
    start = end + 1;
  }
  const rest = text.slice(open + 1).trimStart();
  return `${text.slice(0, open + 1)} enabled = ${isOn}${rest.startsWith("}") ? " " : ", "}${rest}`;
}

/** The index of the comma or brace that ends the member of an inline table that begins at `start`. */
function inlineMemberEnd(text: string, start: number): number {
  let depth = 0;
  let at = start;
  while (at < text.length) {
    const character = text.charAt(at);
    if (character === '"' || character === "'") at = tomlStringEnd(text, at);
    else if (character === "#") at = text.indexOf("\n", at) < 0 ? text.length : text.indexOf("\n", at);
    else {
      if (depth === 0 && (character === "," || character === "}")) return at;
      if (character === "[" || character === "{") depth += 1;
      if (character === "]" || character === "}") depth -= 1;
      at += 1;
    }
  }
  return text.length;
}
