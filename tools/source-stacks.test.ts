import { spawnSync } from "node:child_process";
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildSync } from "esbuild";
import { afterEach, beforeEach, expect, it } from "vitest";

let folder: string;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "stacks-")));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Builds the source as the application is built, and answers what it printed. */
function run(code: string) {
  const source = join(folder, "reader.ts");
  writeFileSync(source, code);
  const outfile = join(folder, "out", "reader.mjs");
  const external = ["*.cjs"];
  buildSync({
    ...{ entryPoints: [source], outfile, external, bundle: true, platform: "node", format: "esm" },
    ...{ sourcemap: "linked", sourcesContent: false },
  });
  const tool = join(process.cwd(), "tools", "source-stacks.cjs");
  return {
    source,
    outfile,
    ...spawnSync(process.execPath, ["--require", tool, outfile], { encoding: "utf8" }),
  };
}

it("names the file and line of the source, also for what only passes through it", () => {
  const { source, stderr } = run(
    'import { readFileSync } from "node:fs";\ntype Gone = string;\nreadFileSync("/gone" as Gone);',
  );
  expect(stderr).toContain(`Error: ENOENT: no such file or directory, open '/gone'\n    at `);
  expect(stderr).toContain(`${source}:3:1`);
});

it("reads no map for a library that only looks who has called it", () => {
  const library = join(folder, "library.cjs");
  writeFileSync(library, "exports.look = () => new Error().stack;");
  const { outfile, stdout } = run(`import { look } from ${JSON.stringify(library)};\nconsole.log(look());`);
  expect(stdout).toContain(`${library}:1:`);
  expect(stdout).toContain(`${outfile}:`);
});
