/** An older installation's home, as an import finds it. */
import { lstatSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { isDirectory, readOptional } from "../../common/files.ts";
import { record } from "../../common/http.ts";
import { parseConfig } from "../configuration.ts";
import type { Profile } from "../profile.ts";

export const SOURCE_KINDS = ["cli-home", "desktop-home", "windows-portable"];
/** Only such a variable carries a key. */
const KEY_VARIABLE = /^[a-z_][a-z0-9_]*_(key|token)$/i;

/** Every file and folder below a home: what an import copies. Links count by themselves. */
export function listFiles(
  home: string,
): { readonly path: string; readonly size: number; readonly mark: string }[] {
  return readdirSync(home, { recursive: true, encoding: "utf8" })
    .filter((path) => !isLeftBehind(path))
    .map((path) => {
      const { mtimeMs, size } = lstatSync(join(home, path));
      return { path, size, mark: `${path}:${size}:${mtimeMs}` };
    });
}

/** What belongs to the old installation alone: its running gateway, its sign-in, and the receipts of its own imports. */
export function isLeftBehind(path: string): boolean {
  return /^(migration|desktop-account|state\/telemetry)(\/|$)|^state\/gateway\.pid/.test(path);
}

export function countSessions({ state }: Profile): number {
  const sessions = join(state, "sessions");
  return isDirectory(sessions) ? readdirSync(sessions).length : 0;
}

/** How the home reaches its models, without any key; null when it knows none. */
export function providerConnection(profile: Profile) {
  const config = parseConfig(readOptional(profile.config)?.toString("utf8") ?? "");
  const { api_key_env, base_url, model, provider } = record(config?.llm) ?? {};
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  if (!text(provider).trim()) return null;
  return {
    provider: text(provider),
    model: text(model),
    base_url: text(base_url),
    api_key_env: KEY_VARIABLE.test(text(api_key_env)) ? text(api_key_env) : "",
  };
}
