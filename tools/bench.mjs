/** Builds and runs the measurements in bench/. */
import { join } from "node:path";
import { ensureBrowser, ensurePackages, root, run } from "./setup.mjs";

await ensurePackages();
const { buildAll } = await import("./build.mjs");
await buildAll({ bench: true });
await ensureBrowser();
process.exitCode = run(process.execPath, [
  "--require",
  join(root, "tools", "source-stacks.cjs"),
  join(root, "build", "bench", "main.js"),
]);
