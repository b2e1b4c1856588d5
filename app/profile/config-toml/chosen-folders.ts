/** Where the user wants the agent's files and conversations. A reset of the settings keeps both, and so their places. */
import { tomlPreamble } from "./toml-scanner.ts";
import { parseToml, tomlString } from "./toml-text.ts";

const KEYS = ["state_dir", "workspace_dir"] as const;
export type ChosenFolders = { readonly [key in (typeof KEYS)[number]]?: string };

/** The folders among the values of a record that may come from a file. */
export function chosenFolders(values: ChosenFolders | Readonly<Record<string, unknown>>): ChosenFolders {
  const isNamed = (value: unknown) => typeof value === "string" && value.trim() !== "";
  return Object.fromEntries(KEYS.filter((key) => isNamed(values[key])).map((key) => [key, values[key]]));
}

/** Reads each key by itself: the rest of the text may be damaged. */
export function chosenFoldersIn(config: string): ChosenFolders {
  const values = tomlPreamble(config).map((lines) => {
    if (!KEYS.some((key) => key === lines[0]?.key)) return {};
    try {
      return parseToml(lines.map(({ text }) => text).join("\n"));
    } catch {
      return {};
    }
  });
  return chosenFolders(Object.assign({}, ...values));
}

export function folderTomlLines(folders: ChosenFolders): string[] {
  return Object.entries(chosenFolders(folders)).map(([key, path]) => `${key} = ${tomlString(path)}`);
}
