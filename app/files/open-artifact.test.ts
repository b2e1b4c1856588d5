import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ArtifactFolder } from "./artifact-folder.ts";
import { artifactExtension, safeArtifactFileName } from "./artifact-names.ts";
import { ArtifactOpener } from "./open-artifact.ts";
import { TestFiles } from "./testing.ts";

vi.mock("node:fs/promises", async (load) => {
  const actual = await load<typeof import("node:fs/promises")>();
  return { ...actual, writeFile: vi.fn(actual.writeFile) };
});

let files: TestFiles;
let opener: ArtifactOpener;
beforeEach(() => {
  files = new TestFiles();
  opener = restart();
});
afterEach(() => files.end());

const restart = (platform: NodeJS.Platform = "linux") =>
  new ArtifactOpener({
    folder: new ArtifactFolder(files.folder),
    fileManager: files.host.fileManager,
    platform,
  });

/** Answers the path that was opened. */
async function open(name: string, mime = "text/html", from = opener): Promise<string> {
  const data = new TextEncoder().encode("<p>").buffer;
  expect(await from.openArtifactWithDefaultApp({ data, name, mime })).toEqual({ ok: true });
  return String(files.host.asked("openPath").at(-1));
}

it("opens a copy that only this user can read, and that nobody can write to", async () => {
  const path = await open("Tides");
  expect(path).toMatch(/[/\\]pellowmarsh-artifacts[/\\][0-9a-f-]{36}-Tides\.html$/);
  expect(readFileSync(path, "utf8")).toBe("<p>");
  expect([statSync(path).mode & 0o777, statSync(dirname(path)).mode & 0o777]).toEqual([0o400, 0o700]);
  const fails = (request: unknown) => opener.openArtifactWithDefaultApp(request);
  expect(await fails({ name: "a" })).toEqual({ ok: false, message: "No artifact data to open." });
  expect(await fails({ data: {}, name: "a" })).toEqual({ ok: false, message: "Invalid file data" });
  files.host.answers.openPath = () => "No program";
  expect(await fails({ data: new Uint8Array() })).toEqual({ ok: false, message: "No program" });
});

it.each([
  ["win32", "setup.EXE. .", "text/plain,", true],
  ["win32", "notes.hta", "", true],
  ["win32", "notes.hta", "text/plain", false],
  ["darwin", "a.terminal", "", true],
  ["darwin", "setup.exe", "", false],
  ["linux", "setup.exe", "", false],
] as const)(
  "on %s, %s with the type '%s' is only shown in its folder: %s",
  async (platform, name, mime, only) => {
    const request = { data: new Uint8Array(1), name, mime };
    expect(await restart(platform).openArtifactWithDefaultApp(request)).toEqual({ ok: true });
    expect([files.host.asked("revealPath").length, files.host.asked("openPath").length]).toEqual(
      only ? [1, 0] : [0, 1],
    );
  },
);

it("leaves nothing behind of what the disk had no room for", async () => {
  const folder = dirname(await open("a"));
  vi.mocked(writeFile).mockImplementationOnce(async (path) => {
    writeFileSync(String(path), "half");
    throw new Error("ENOSPC");
  });
  const request = { data: new Uint8Array(8), name: "b" };
  expect(await opener.openArtifactWithDefaultApp(request)).toEqual({ ok: false, message: "ENOSPC" });
  expect(readdirSync(folder)).toHaveLength(1);
});

it.each([
  ["others may look into", (usual: string) => mkdirSync(usual) ?? chmodSync(usual, 0o755)],
  ["leads elsewhere", (usual: string) => symlinkSync(files.folder, usual)],
  ["is none", (usual: string) => writeFileSync(usual, "")],
])("takes a fresh folder where the usual one %s", async (_, occupy) => {
  occupy(join(files.folder, "pellowmarsh-artifacts"));
  const folder = dirname(await open("a"));
  expect(basename(folder)).toMatch(/^pellowmarsh-artifacts-/);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  expect(dirname(await open("b"))).toBe(folder);
});

it("removes what earlier runs have opened, after a day, and never what the user has saved there", async () => {
  const usual = join(files.folder, "pellowmarsh-artifacts");
  writeFileSync(usual, "");
  const old = await open("old");
  const age = (...paths: readonly string[]) =>
    paths.forEach((path) => {
      const aged = statSync(path).mtimeMs / 1000 - 90_000;
      utimesSync(path, aged, aged);
    });
  const savedBeside = join(dirname(old), "edited.html");
  writeFileSync(savedBeside, "<p>By hand");
  const savedOver = await open("edited");
  chmodSync(savedOver, 0o600);
  writeFileSync(savedOver, "<p>By hand");
  chmodSync(savedOver, 0o400);
  age(old, savedBeside, savedOver, dirname(old));
  await open("young");
  expect(existsSync(old)).toBe(true);

  age(dirname(old));
  const next = restart();
  const recent = await open("a", "", next);
  expect(dirname(recent)).not.toBe(dirname(old));
  while (existsSync(old)) await new Promise((resolve) => setTimeout(resolve, 5));
  expect(readdirSync(dirname(old))).toHaveLength(3);
});

it("gives every title a name that fits the disk, and the ending of its type", async () => {
  const name = basename(await open("潮汐表".repeat(40)));
  expect(Buffer.byteLength(name)).toBeLessThanOrEqual(255);
  expect(name).toMatch(/^[0-9a-f-]{37}(潮汐表)+潮?汐?\.html$/);
  const names: [unknown, string, string][] = [
    ["Report.PDF", "application/pdf", "Report.PDF"],
    ["index.htm", "text/html; charset=utf-8", "index.htm.html"],
    ["v1.2", "text/plain", "v1.2.txt"],
    ['a/b: "c"?', "toString", "b_ _c_"],
    [undefined, "", "artifact"],
    ["invoice\u202efdp.exe", "", "invoice_fdp.exe"],
  ];
  for (const [given, mime, expected] of names) {
    const cleaned = safeArtifactFileName(given, "linux");
    expect(cleaned + artifactExtension(cleaned, mime)).toBe(expected);
  }
  expect(safeArtifactFileName("a\\b", "win32")).toBe("b");
});
