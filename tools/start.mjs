/**
 * Starts the application: `npm start -- [--user-data=DIR] [--headless] [--devtools-port=N] [--electron]`. Ends with its
 * exit status. Ctrl-C reaches the application itself, which quits as if the user had asked.
 */
import { spawn } from "node:child_process";
import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { ensureBrowser, ensurePackages, root } from "./setup.mjs";

const manifest = JSON.parse(readFileSync(join(root, "app", "package.json"), "utf8"));
const startedAt = Math.round(performance.timeOrigin);
const words = process.argv.slice(2);
const isElectron = words.includes("--electron");
const data = join(root, ".data");
const userData = join(data, "user");
const companions = join(data, "companions");

if (isElectron && words.includes("--headless")) {
  console.error(
    "Electron always wants a display. Without one, start it inside a virtual one such as xvfb-run.",
  );
  process.exit(1);
}
ensurePackages();
const { buildAll } = await import("./build.mjs");
await buildAll({ electron: isElectron });
if (!isElectron) await ensureBrowser();
mkdirSync(companions, { recursive: true, mode: 0o700 });

const own = words.filter((word) => word !== "--electron");
if (!own.some((word) => word.startsWith("--user-data="))) own.unshift(`--user-data=${userData}`);
own.unshift(`--resources=${join(root, "build", "resources")}`, `--app-version=${manifest.version}`);

const [program, ...first] = isElectron
  ? [
      // The package's name stands for its program, which is fetched now when it is missing.
      (await import("electron")).default,
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      join(root, "build", "electron"),
    ]
  : [process.execPath, "--enable-source-maps", join(root, "build", "chromium", "main.js")];
const child = spawn(program, [...first, ...own], {
  stdio: "inherit",
  env: {
    PELLOWMARSH_COMPANIONS: companions,
    ...process.env,
    PELLOWMARSH_START_TIME: String(startedAt),
  },
});
// A terminal sends Ctrl-C to the application too; this process only waits for it.
process.on("SIGINT", () => {});
for (const signal of ["SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill());
child.on("error", (error) => {
  console.error(error.message);
  process.exitCode = 1;
});
child.on("exit", (code, signal) => {
  process.exitCode = code ?? (signal ? 1 : 0);
});
