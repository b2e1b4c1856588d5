import { fileURLToPath } from "node:url";
import { build } from "esbuild";

const pathOf = (name: string) => fileURLToPath(new URL(`page/${name}`, import.meta.url));

/** Bundles the page scripts from their sources into a folder, for tests: the application finds them in its build. */
export async function bundlePageScripts(folder: string, bridge = pathOf("bridge.ts")): Promise<void> {
  await build({
    entryPoints: {
      bridge,
      "permission-calls": pathOf("permission-calls.ts"),
      small: pathOf("small/window.ts"),
    },
    outdir: folder,
    bundle: true,
    platform: "browser",
    target: "chrome120",
    format: "iife",
  });
}
