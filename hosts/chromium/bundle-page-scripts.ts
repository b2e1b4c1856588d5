import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

/** Bundles the page script from its source into a folder, for tests: the application finds it in its build. */
export async function bundlePageScripts(folder: string): Promise<void> {
  await build({
    entryPoints: [fileURLToPath(new URL("page/bridge.ts", import.meta.url))],
    outfile: join(folder, "bridge.js"),
    bundle: true,
    platform: "browser",
    target: "chrome120",
    format: "iife",
  });
}
