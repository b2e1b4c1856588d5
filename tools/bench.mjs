/** Builds and runs the measurements in bench/. */
import { join } from "node:path";
import { ensureBrowser, ensurePackages, root, run } from "./setup.mjs";

ensurePackages();
const { buildAll } = await import("./build.mjs");
await buildAll({ bench: true });
await ensureBrowser();
process.exitCode = run(process.execPath, ["--enable-source-maps", join(root, "build", "bench", "main.js")]);
