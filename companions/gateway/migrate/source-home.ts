/** An older installation's home, as an import finds it. */
import { lstatSync, readdirSync, type Stats } from "node:fs";
import { join } from "node:path";
import { bytewiseNamesIn, bytewisePath, isDirectory, rawPath, readOptional } from "../../common/files.ts";
import { record } from "../../common/http.ts";
import { parseConfig } from "../configuration.ts";
import type { Profile } from "../profile.ts";

export const SOURCE_KINDS = ["cli-home", "desktop-home", "windows-portable"];
/** Only such a variable carries a key. */
const KEY_VARIABLE = /^[a-z_][a-z0-9_]*_(key|token)$/i;

export interface HomeEntry {
  /** Within the home, with one character for each byte. */
  readonly path: string;
  readonly status: Stats;
}

/** Everything below a home that an import looks at, folders before what is in them. Links are not followed. */
export function listHome(home: string, folder = ""): HomeEntry[] {
  const root = bytewisePath(home);
  return bytewiseNamesIn(`${root}/${folder}`)
    .map((name) => folder + name)
    .filter((path) => !isLeftBehind(path))
    .flatMap((path) => {
      const entry = { path, status: lstatSync(rawPath(`${root}/${path}`)) };
      return entry.status.isDirectory() ? [entry, ...listHome(home, `${path}/`)] : [entry];
    });
}

export function sizeOf(entries: readonly HomeEntry[]): number {
  return entries.reduce((sum, { status }) => sum + status.size, 0);
}

/** Sockets and pipes belong to programs that run, and hold nothing. */
export function isCopied({ status }: HomeEntry): boolean {
  return status.isFile() || status.isDirectory() || status.isSymbolicLink();
}

/** What belongs to the old installation alone: its running gateway, its sign-in, and the receipts of its own imports. */
function isLeftBehind(path: string): boolean {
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
