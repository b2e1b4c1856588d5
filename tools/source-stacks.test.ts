import { spawnSync } from "node:child_process";
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildSync } from "esbuild";
import { expect, it } from "vitest";

it("names the file and line of the source, also for what only passes through it", () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "stacks-")));
  try {
    const source = join(folder, "reader.ts");
    writeFileSync(
      source,
      'import { readFileSync } from "node:fs";\ntype Gone = string;\nreadFileSync("/gone" as Gone);',
    );
    const outfile = join(folder, "out", "reader.mjs");
    buildSync({ entryPoints: [source], outfile, sourcemap: "linked", sourcesContent: false, format: "esm" });
    const tool = join(process.cwd(), "tools", "source-stacks.cjs");
    const { stderr } = spawnSync(process.execPath, ["--require", tool, outfile], { encoding: "utf8" });
    expect(stderr).toContain(`Error: ENOENT: no such file or directory, open '/gone'\n    at `);
    expect(stderr).toContain(`${source}:3:1`);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
