import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DesktopProfiles } from "../../core/profile-paths.ts";
import { LegacyHomes, looksLikePellowmarshHome } from "./legacy-homes.ts";

let folder: string;
let userData: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "homes-"));
  userData = join(folder, "config", "Pellowmarsh");
  home("config", "Pellowmarsh", "pellowmarsh");
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Makes a home at that place. */
function home(...names: string[]): string {
  const path = join(folder, ...names);
  mkdirSync(join(path, "workspace"), { recursive: true });
  return path;
}

const homes = (platform: NodeJS.Platform = "linux") =>
  new LegacyHomes({
    platform,
    environment: { LOCALAPPDATA: join(folder, "local"), TEMP: join(folder, "temp") },
    homeDir: folder,
    temporaryDir: "/nowhere",
    profiles: new DesktopProfiles({ userDataDir: userData }),
  });

test("a home has a file, or one of two folders, of its own", () => {
  const path = join(folder, "linked");
  mkdirSync(path);
  writeFileSync(join(folder, "config.toml"), "");
  symlinkSync(join(folder, "config.toml"), join(path, "config.toml"));
  expect(looksLikePellowmarshHome(path)).toBe(false);
  mkdirSync(join(path, "state"));
  expect(looksLikePellowmarshHome(path)).toBe(true);
});

test("the profile's own home cannot be imported, by whatever way it is reached", () => {
  symlinkSync(userData, join(folder, "by-link"));
  const own = {
    itself: join(userData, "pellowmarsh"),
    link: join(folder, "by-link", "pellowmarsh"),
    inside: home("config", "Pellowmarsh", "pellowmarsh", "workspace", "copy"),
    around: home("config"),
  };
  const isImportable = (path: string) => homes().isImportable(path);
  expect(Object.entries(own).filter(([, path]) => isImportable(path))).toEqual([]);
  expect(isImportable(home("config", "Pellowmarsh", "backups", "1", "pellowmarsh"))).toBe(true);
  expect(isImportable(home("config", "Pellowmarsh-old"))).toBe(true);
});

test("lists each home once, and those first that the user has picked", () => {
  const found = homes();
  const cli = home(".pellowmarsh");
  found.pick("desktop-home", home("z"));
  found.pick("desktop-home", cli);
  const listed = () => found.detectLegacyImportCandidates().map(({ kind, path }) => [kind, basename(path)]);
  expect(listed()).toEqual([
    ["desktop-home", ".pellowmarsh"],
    ["desktop-home", "z"],
  ]);
  rmSync(join(folder, "z"), { recursive: true });
  expect(listed()).toHaveLength(1);
});

test("finds portable homes on Windows, and no more than can be shown", () => {
  for (let count = 0; count < 10; count++) {
    home("local", "Pellowmarsh", "portable", `a${count}`);
    home("temp", "Pellowmarsh", "portable", `b${count}`);
  }
  expect(homes().detectLegacyImportCandidates()).toEqual([]);
  const found = homes("win32").detectLegacyImportCandidates();
  expect([found.length, found[0]?.kind]).toEqual([12, "windows-portable"]);
});
