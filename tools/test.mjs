/** The whole check: types, linter, tests. `--electron` runs the host suite on Electron's own binary instead. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { ensureBrowser, ensurePackages, root, run } from "./setup.mjs";

const isElectron = process.argv.includes("--electron");
await ensurePackages();
if (isElectron) requireElectron();
const { buildAll } = await import("./build.mjs");
await buildAll({ electron: true });
process.env.PELLOWMARSH_BUILT = "1";
if (!isElectron) await ensureBrowser();

const tool = (name) =>
  join(root, "node_modules", ".bin", process.platform === "win32" ? `${name}.cmd` : name);
const more = process.argv.slice(2).filter((word) => word !== "--electron");
const steps = isElectron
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

/** Without its program every scenario would be skipped, and that would look like a success. */
function requireElectron() {
  const home = join(root, "node_modules", "electron");
  if (!existsSync(join(home, "dist", "version"))) {
    console.error(
      "Electron's program isn't installed, so nothing was tested. This fetches it:\nnode node_modules/electron/install.js",
    );
    process.exit(1);
  }
  if (process.platform !== "linux") return;
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    console.error(
      "Electron always wants a display, so nothing was tested. A virtual one such as xvfb-run will do.",
    );
    process.exit(1);
  }
  console.log(
    "On a virtual display start a small window manager, too: without one no window gets the keyboard.",
  );
}
