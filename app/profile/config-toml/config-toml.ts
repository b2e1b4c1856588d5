/**
 * The whole text of `config.toml` for a settings commit. The desktop's own tables are written anew in a fixed order;
 * everything else is carried over as its owner wrote it. No secret is ever in it, only the names of the variables that
 * bring the keys to the gateway.
 */
import { join } from "node:path";
import type { DesktopLocaleId } from "../../core/languages.ts";
import { normalizeGatewayLocale } from "../../core/locale.ts";
import { PROVIDER_BY_ID } from "../catalogs/provider-catalog.ts";
import type { DesktopCredential } from "../credential/desktop-credential.ts";
import type { RecoveryProtocolResult } from "../recovery/recovery-protocol.ts";
import { resolvedPathsEqual } from "../recovery/resolved-paths.ts";
import { type ChosenFolders, folderTomlLines } from "./chosen-folders.ts";
import type { DesktopPrimaryProviderChange } from "./primary-provider-change.ts";
import { type PrivacyRefusal, refusalTomlLines, withRefusals } from "./privacy-refusals.ts";
import { privacyConfigTomlLines } from "./privacy-toml.ts";
import {
  desktopRouterConfigPreambleLines,
  desktopRouterConfigTomlLines,
  ROUTER_TABLE,
  type RouterWriteIntent,
  withoutTrailingBlankLines,
} from "./router-toml.ts";
import type { DesktopTelemetryConsent } from "./telemetry-consent.ts";
import {
  desktopTomlStructure,
  readTomlTable,
  type TomlLine,
  tomlPathRoot,
  tomlPreamble,
} from "./toml-scanner.ts";
import { parseSavedConfig, type TomlTable, tomlString, tomlTableOf, tomlTextOf } from "./toml-text.ts";

/** Tables that the desktop regenerates, each with everything below it. */
const DESKTOP_OWNED_CONFIG_SECTIONS = new Set(["llm", ROUTER_TABLE, "llm_ensemble", "privacy", "control_ui"]);
/** Keys before the first table that the desktop writes itself. */
const DESKTOP_OWNED_CONFIG_PREAMBLE_KEYS = new Set(["search_provider", "search_api_key_env"]);

/** What a settings commit makes of the file. What is left out stays as the file has it. */
export interface DesktopConfigChange {
  readonly credential: DesktopCredential;
  /** Recorded when the file names no language. */
  readonly defaultLocale: DesktopLocaleId;
  readonly consentOverride?: DesktopTelemetryConsent | null;
  readonly routerWriteIntent?: RouterWriteIntent;
  readonly primaryChange?: DesktopPrimaryProviderChange | null;
  /** The refusals of a file that this one replaces. */
  readonly refusals?: readonly PrivacyRefusal[];
}

/** The profile as the engine has just found it. */
export interface InspectedProfile extends Pick<RecoveryProtocolResult, "candidates"> {
  readonly home: string;
}

export function renderDesktopConfigAfterPreflight(
  existing: string | null,
  change: DesktopConfigChange,
  profile: InspectedProfile,
): string {
  const { credential, consentOverride = null, routerWriteIntent = "preserve", primaryChange } = change;
  // In a damaged file nobody can tell where a table ends, so one of the user's own could be lost.
  if (existing !== null) parseSavedConfig(existing, "saving settings");
  const foreignPreamble = existing === null ? [] : foreignPreambleStatements(existing);
  const foreignTables = existing === null ? [] : foreignConfigSectionLines(existing);
  const keepsStateDir = foreignPreamble.some(([first]) => first?.key === "state_dir");
  const lines = [
    ...(keepsStateDir ? [] : stateDirectoryLines(profile)),
    `search_provider = ${tomlString(credential.searchProvider)}`,
    ...(credential.searchApiKeyEnv ? [`search_api_key_env = ${tomlString(credential.searchApiKeyEnv)}`] : []),
    ...foreignPreamble.flat().map(({ text }) => text),
    ...(primaryChange?.routerPreamble ??
      desktopRouterConfigPreambleLines(credential, existing, routerWriteIntent)),
    "",
    ...modelServiceLines(credential),
    "",
    ...(primaryChange?.routerLines ?? desktopRouterConfigTomlLines(credential, existing, routerWriteIntent)),
    ...(primaryChange?.ensembleLines ?? ensembleConfigTomlLines(credential)),
    ...privacyConfigTomlLines(credential, existing, consentOverride),
    "",
    ...(existing === null ? FRESH_SANDBOX_LINES : []),
    ...controlUiLines(
      (existing !== null && persistedControlUiDefaultLocale(existing)) || change.defaultLocale,
    ),
    "",
    ...(foreignTables.length > 0 ? [...foreignTables, ""] : []),
  ];
  return withRefusals(lines.join("\n"), change.refusals ?? []);
}

/** What a new profile takes over from the settings before it. */
export interface InheritedSettings extends ChosenFolders {
  readonly refusals: readonly PrivacyRefusal[];
}

/**
 * The file of a profile without a model service. The empty values keep the gateway from choosing a service by itself.
 */
export function renderUnconfiguredDesktopConfig(
  defaultLocale: DesktopLocaleId,
  { refusals, ...folders }: InheritedSettings = { refusals: [] },
): string {
  const lines = folderTomlLines(folders);
  return [
    ...(lines.length > 0 ? [...lines, ""] : []),
    "[llm]",
    'provider = ""',
    'model = ""',
    'api_key = ""',
    'api_key_env = ""',
    'base_url = ""',
    "",
    `[${ROUTER_TABLE}]`,
    "enabled = false",
    "",
    "[llm_ensemble]",
    "enabled = false",
    ...refusalTomlLines(refusals),
    "",
    ...controlUiLines(defaultLocale),
    "",
    ...FRESH_SANDBOX_LINES,
  ].join("\n");
}

/**
 * Whether the file still says what `renderUnconfiguredDesktopConfig` wrote: no model service, and a router that is off because
 * nobody has chosen yet. Other parts of it may have changed.
 */
export function isUnconfiguredDesktopConfig(config: TomlTable): boolean {
  const { enabled, ...more } = tomlTableOf(config[ROUTER_TABLE]);
  const isSeeded = enabled === false && Object.keys(more).length === 0;
  return isSeeded && tomlTextOf(tomlTableOf(config.llm).provider).trim() === "";
}

/** Only a new profile gets a sandbox mode from the desktop; an existing one keeps its own. */
const FRESH_SANDBOX_LINES = ["[sandbox]", 'run_mode = "full"', ""];

function controlUiLines(locale: DesktopLocaleId): string[] {
  return [
    "[control_ui]",
    "enabled = true",
    'base_path = "/control"',
    `default_locale = ${tomlString(locale)}`,
  ];
}

/** Names the home's own state folder when that is where the engine found the profile's state. */
function stateDirectoryLines({ home, candidates }: InspectedProfile): string[] {
  const stateDir = join(home, "state");
  const candidate = candidates.find(({ kind }) => kind === "state");
  return candidate && resolvedPathsEqual(candidate.path, stateDir)
    ? [`state_dir = ${tomlString(stateDir)}`]
    : [];
}

function modelServiceLines(credential: DesktopCredential): string[] {
  return [
    "[llm]",
    `provider = ${tomlString(credential.provider)}`,
    `model = ${tomlString(credential.model)}`,
    ...(credential.apiKeyEnv ? [`api_key_env = ${tomlString(credential.apiKeyEnv)}`] : []),
    `base_url = ${tomlString(credential.baseUrl)}`,
  ];
}

function ensembleConfigTomlLines(credential: DesktopCredential): string[] {
  if (credential.modelRoutingMode !== "llm_ensemble") return ["", "[llm_ensemble]", "enabled = false"];
  const selectionMode = PROVIDER_BY_ID.get(credential.provider)?.ensembleSelectionMode;
  if (!selectionMode) {
    throw new Error(`LLM Ensemble is not supported for provider ${credential.provider}.`);
  }
  return ["", "[llm_ensemble]", "enabled = true", `selection_mode = ${tomlString(selectionMode)}`];
}

/**
 * The tables of others, in the order of the file. A comment right above a header belongs to that table, except below the router's
 * table, which is copied with all comments up to the next header.
 */
function foreignConfigSectionLines(raw: string): string[] {
  const lines: string[] = [];
  let comment: string[] = [];
  let table: string | null = null;
  for (const { text, section, startsInValue } of desktopTomlStructure(raw)) {
    const isComment = !startsInValue && text.trimStart().startsWith("#");
    if (section !== null) table = tomlPathRoot(section);
    const isForeign = table !== null && !DESKTOP_OWNED_CONFIG_SECTIONS.has(table);
    if (isForeign) lines.push(...comment, text);
    comment = isComment && !isForeign && table !== ROUTER_TABLE ? [...comment, text] : [];
  }
  return withoutTrailingBlankLines(lines);
}

/** The assignments of others before the first table. None may set a key of our tables: that would define the table twice. */
function foreignPreambleStatements(raw: string): TomlLine[][] {
  return tomlPreamble(raw).filter(([first]) => {
    if (!first || first.key === null) return false;
    const root = tomlPathRoot(first.key);
    return !DESKTOP_OWNED_CONFIG_SECTIONS.has(root) && !DESKTOP_OWNED_CONFIG_PREAMBLE_KEYS.has(root);
  });
}

/** The gateway owns this one value of the table: the language of its notices to the operator. */
function persistedControlUiDefaultLocale(raw: string): DesktopLocaleId | null {
  const locale = readTomlTable(raw, "control_ui")?.default_locale;
  return typeof locale === "string" ? normalizeGatewayLocale(locale) : null;
}
