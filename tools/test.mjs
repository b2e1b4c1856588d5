/** The whole check: types, linter, tests. `--electron` runs the host suite on Electron's own binary instead. */
import { join } from "node:path";
import { ensureBrowser, ensurePackages, root, run } from "./setup.mjs";

ensurePackages();
const { buildAll } = await import("./build.mjs");
await buildAll({ electron: true });
process.env.PELLOWMARSH_BUILT = "1";
await ensureBrowser();

const tool = (name) =>
  join(root, "node_modules", ".bin", process.platform === "win32" ? `${name}.cmd` : name);
const more = process.argv.slice(2).filter((word) => word !== "--electron");
const steps = process.argv.includes("--electron")
  ? [["vitest", "run", "hosts/contract/electron.test.ts", ...more]]
  : [
      ["tsc", "-p", "tsconfig.json"],
      ["tsc", "-p", "tsconfig.page.json"],
      ["biome", "check", "--error-on-warnings", "."],
      ["vitest", "run", ...more],
    ];
for (const [name, ...words] of steps) {
  console.log(`${name} ${words.join(" ")}`);
  const status = run(tool(name), words, { shell: process.platform === "win32" });
  if (status !== 0) process.exit(status);
}
