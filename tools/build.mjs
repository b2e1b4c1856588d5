/** Bundles everything that runs into build/. A missing entry is an error, so nothing is left out in silence. */
import { chmod, cp, mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const out = join(root, "build");

/** Bundles for Node.js, by their place in build/. */
const programs = {
  "chromium/main.js": "hosts/chromium/main.ts",
  "companions/gateway.js": "companions/gateway/main.ts",
};

/** Bundles that run inside pages, by their place in build/. */
const pages = {
  "chromium/page/bridge.js": "hosts/chromium/page/bridge.ts",
};

const shared = { bundle: true, logLevel: "warning", sourcemap: "linked", absWorkingDir: root };

export async function buildAll() {
  await rm(out, { recursive: true, force: true });
  await Promise.all([
    ...Object.entries(programs).map(([target, entry]) =>
      build({
        ...shared,
        entryPoints: [entry],
        outfile: join(out, target),
        platform: "node",
        target: "node20",
        format: "esm",
      }),
    ),
    ...Object.entries(pages).map(([target, entry]) =>
      build({
        ...shared,
        entryPoints: [entry],
        outfile: join(out, target),
        platform: "browser",
        target: "chrome120",
        format: "iife",
        sourcemap: false,
      }),
    ),
  ]);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
void [chmod, cp, mkdir, writeFile];
