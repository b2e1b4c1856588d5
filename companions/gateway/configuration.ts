/** What the gateway reads from `config.toml` and its environment. */
import { isAbsolute, join } from "node:path";
import { parse } from "smol-toml";
import { record } from "../common/http.ts";

export type ConfigTable = Readonly<Record<string, unknown>>;

/** The parsed text, or null when it is no TOML. The parser's message is dropped, as it quotes the text, which may hold keys. */
export function parseConfig(text: string): ConfigTable | null {
  try {
    return { ...parse(text) };
  } catch {
    return null;
  }
}

function text(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

/** A configured data directory: relative to the home, `~` for the user's own. Null when none is set. */
export function configuredDirectory(
  config: ConfigTable,
  key: "state_dir" | "workspace_dir",
  home: string,
  userHome: string,
): string | null {
  const value = text(config[key]);
  if (!value) return null;
  if (value === "~") return userHome;
  if (value.startsWith("~/")) return join(userHome, value.slice(2));
  return isAbsolute(value) ? join(value) : join(home, value);
}

/** Names of the variables that carry the provider's and the search service's key. */
export function keyVariables(config: ConfigTable): string[] {
  const names = [text(record(config.llm)?.api_key_env), text(config.search_api_key_env)];
  return [...new Set(names.filter(Boolean))];
}

function parseJson(value: string): unknown {
  try {
    return JSON.parse(value);
  } catch {
    throw new Error("PELLOWMARSH_GATEWAY_CONTROL_UI is not JSON.");
  }
}

/** Where the Control UI is mounted, without trailing slashes: the first setting that is there counts. */
export function controlUiMount(config: ConfigTable, environment: NodeJS.ProcessEnv): string {
  const variable = (name: string) => {
    const match = Object.keys(environment).findLast((key) => key.toUpperCase() === name);
    return environment[name] ?? (match ? environment[match] : undefined);
  };
  const whole = variable("PELLOWMARSH_GATEWAY_CONTROL_UI");
  const path =
    record(config.control_ui)?.base_path ??
    variable("PELLOWMARSH_GATEWAY_CONTROL_UI__BASE_PATH") ??
    (whole ? record(parseJson(whole))?.base_path : undefined) ??
    variable("PELLOWMARSH_CONTROL_UI_BASE_PATH") ??
    "/control";
  if (typeof path !== "string") throw new Error("Control UI base_path must be a string.");
  return path.replace(/\/+$/, "");
}
