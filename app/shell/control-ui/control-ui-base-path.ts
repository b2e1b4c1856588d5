import { recordOf } from "../../core/record.ts";
import { parseSavedConfig } from "../../profile/config-toml/toml-text.ts";

/**
 * Under which path a profile's gateway mounts its own copy of the Control UI, from the same sources in the same order as
 * the gateway itself. Fails when a source cannot be read: the gateway would fail on it too.
 */
export function desktopControlUiBasePath(
  configText: string | null,
  environment: Readonly<Record<string, string | undefined>>,
): string {
  const config = configText === null ? {} : parseSavedConfig(configText, "starting the gateway");
  const lookUp = (name: string) => environmentValue(environment, name);
  const json = lookUp("PELLOWMARSH_GATEWAY_CONTROL_UI");
  const fromJson = json ? memberOf(JSON.parse(json), "base_path") : undefined;
  const basePath =
    memberOf(config.control_ui, "base_path") ??
    lookUp("PELLOWMARSH_GATEWAY_CONTROL_UI__BASE_PATH") ??
    fromJson ??
    lookUp("PELLOWMARSH_CONTROL_UI_BASE_PATH") ??
    "/control";
  if (typeof basePath !== "string") throw new Error("Control UI base_path must be a string.");
  return basePath.replace(/\/+$/, "");
}

/** The exact name first, else any letter case: the gateway takes both. */
function environmentValue(
  environment: Readonly<Record<string, string | undefined>>,
  name: string,
): string | undefined {
  const other = Object.keys(environment).findLast((key) => key.toUpperCase() === name);
  return environment[name] ?? (other === undefined ? undefined : environment[other]);
}

function memberOf(value: unknown, name: string): unknown {
  return recordOf(value)?.[name];
}
