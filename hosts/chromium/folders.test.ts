import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join, sep } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { judgeChoice, listFolder, splitPath, type Wish } from "./folders.ts";

let folder = "";
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "pellowmarsh-folders-"));
  for (const name of ["Letters", "letters 2", ".git"]) await mkdir(join(folder, name));
  for (const name of ["part 10.zip", "part 2.zip", "notes.md", ".env"])
    await writeFile(join(folder, name), "");
  await symlink(join(folder, "Letters"), join(folder, "link"));
  await symlink(join(folder, "gone"), join(folder, "broken"));
});
afterAll(() => rm(folder, { recursive: true }));

const files: Wish = { wants: "files", endings: [] };
const oneFolder: Wish = { wants: "folder", endings: [] };
const archive: Wish = { wants: "save", endings: ["zip"] };

it("understands typed paths from the user's home", () => {
  expect(splitPath("~/notes")).toEqual({ folder: homedir() + sep, name: "notes" });
  expect(splitPath("notes")).toEqual({ folder: homedir() + sep, name: "notes" });
  expect(splitPath(`${sep}a${sep}b${sep}..${sep}`)).toEqual({ folder: join(sep, "a", sep), name: "" });
});

it.each([
  ["", files, ["Letters", "letters 2", "link", "broken", "notes.md", "part 2.zip", "part 10.zip"]],
  ["LET", files, ["Letters", "letters 2"]],
  [".", files, [".git", ".env"]],
  ["", oneFolder, ["Letters", "letters 2", "link"]],
  // The name of a new file hides nothing.
  ["new.zip", archive, ["Letters", "letters 2", "link", "part 2.zip", "part 10.zip"]],
])("lists what begins like “%s” for %j", async (typed, wish, names) => {
  const listing = await listFolder(folder + sep + typed, wish);
  expect(listing.entries.map(({ name }) => name)).toEqual(names);
});

it.each([
  [["notes.md", "part 2.zip"], files, { is: "made", paths: ["notes.md", "part 2.zip"] }],
  [["Letters"], files, { is: "folder", path: `Letters${sep}` }],
  [["gone.md"], files, { is: "missing", path: "gone.md" }],
  [[`Letters${sep}`], oneFolder, { is: "made", paths: ["Letters"] }],
  [["notes.md"], oneFolder, { is: "no folder", path: "notes.md" }],
  [["new"], archive, { is: "made", paths: ["new.zip"] }],
  [["part 2"], archive, { is: "there already", path: "part 2.zip" }],
  [["soon"], archive, { is: "there already", path: "soon.zip" }],
  [["港".repeat(84)], archive, { is: "too long", path: `${"港".repeat(84)}.zip` }],
  [[join("gone", "new.zip")], archive, { is: "missing", path: "gone" }],
])("answers the choice %j for %j", async (typed, wish, choice) => {
  const here = (name: string) => folder + sep + name;
  const expected =
    "paths" in choice ? { ...choice, paths: choice.paths.map(here) } : { ...choice, path: here(choice.path) };
  const isPromised = (path: string) => path === here("soon.zip");
  expect(await judgeChoice(typed.map(here), wish, isPromised)).toEqual(expected);
});
