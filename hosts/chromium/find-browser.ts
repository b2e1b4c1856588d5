import { accessSync, constants, statSync } from "node:fs";
import { posix, win32 } from "node:path";

const NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "chrome",
  "microsoft-edge",
  "microsoft-edge-stable",
  "msedge",
];
const PLACES: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  linux: [
    "/usr/bin/chromium",
    "/usr/bin/google-chrome",
    "/opt/google/chrome/chrome",
    "/opt/microsoft/msedge/msedge",
    "/snap/bin/chromium",
  ],
  darwin: ["Chromium", "Google Chrome", "Microsoft Edge"].flatMap((name) =>
    ["", "$HOME"].map((home) => `${home}/Applications/${name}.app/Contents/MacOS/${name}`),
  ),
  win32: ["Chromium\\Application\\chrome.exe", "Google\\Chrome\\Application\\chrome.exe"]
    .concat("Microsoft\\Edge\\Application\\msedge.exe")
    .flatMap((file) =>
      ["$ProgramFiles", "$ProgramFiles(x86)", "$LOCALAPPDATA"].map((home) => `${home}\\${file}`),
    ),
};

export interface BrowserSearch {
  readonly platform: NodeJS.Platform;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly isProgram: (path: string) => boolean;
}

/**
 * The installed browser that runs the application: `PELLOWMARSH_BROWSER`, else the first Chromium, Chrome or Edge on the
 * PATH, else one in the system's usual places. Null when there is none.
 */
export function findBrowser(search: Partial<BrowserSearch> = {}): string | null {
  const { platform = process.platform, env = process.env, isProgram = isProgramFile } = search;
  const chosen = env.PELLOWMARSH_BROWSER;
  if (chosen) {
    if (isProgram(chosen)) return chosen;
    throw new Error(`PELLOWMARSH_BROWSER names no program: ${chosen}`);
  }
  const { join, delimiter } = platform === "win32" ? win32 : posix;
  const folders = (env.PATH ?? env.Path ?? "").split(delimiter).filter(Boolean);
  const files = NAMES.flatMap((name) =>
    folders.map((folder) => join(folder, platform === "win32" ? `${name}.exe` : name)),
  );
  const places = (PLACES[platform] ?? []).flatMap((place) => {
    const variable = /^\$([\w()]+)/.exec(place)?.[1];
    if (variable === undefined) return [place];
    const home = env[variable];
    return home ? [home + place.slice(variable.length + 1)] : [];
  });
  return [...files, ...places].find(isProgram) ?? null;
}

function isProgramFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
