/**
 * Bundles everything that runs into build/, and lays out the resources as an installed application has them. Each file is
 * replaced as a whole and only when it changes: applications that were started from here go on running, and several builds
 * may run at the same time.
 */
import { chmod, mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const out = join(root, "build");

/** For Node.js. */
const programs = {
  "chromium/main.js": "hosts/chromium/main.ts",
  "tools/install-runtime.js": "companions/gateway/install.ts",
  "tools/find-browser.js": "hosts/chromium/find-browser.ts",
  "tools/set-up-later.js": "tools/set-up-later.ts",
  "tools/prepare-services.js": "companions/services/place.ts",
  "tools/app-update-config.js": "tools/app-update-config.ts",
};

/**
 * The gateway runs wherever it is copied to, so its packages are bundled into it. Some are CommonJS, and can't be bundled into a
 * module.
 */
const gateway = { platform: "node", target: "node20", format: "cjs", sourcemap: "linked", external: [] };

const services = {
  platform: "node",
  target: "node20",
  format: "esm",
  sourcemap: "linked",
  loader: { ".html": "text", ".css": "text", ".webm": "binary" },
};

/** For pages. */
const pages = {
  "chromium/page/bridge.js": { entry: "hosts/chromium/page/bridge.ts", format: "iife" },
  "chromium/page/permission-calls.js": { entry: "hosts/chromium/page/permission-calls.ts", format: "iife" },
  "chromium/page/small.js": { entry: "hosts/chromium/page/small/window.ts", format: "iife" },
  "control-ui/assets/app.js": { entry: "companions/control-ui/page/app.tsx", format: "esm" },
  "resources/boot.js": { entry: "app/src/page/boot.ts", format: "iife" },
  // An application that runs from its sources shows the page where it stands.
  "../app/src/boot.js": { entry: "app/src/page/boot.ts", format: "iife" },
  // The set-up page carries these in its own text, so they are small.
  "resources/onboarding.js": { entry: "app/onboarding/page/onboarding.tsx", format: "iife", minify: true },
  "../app/src/onboarding.js": { entry: "app/onboarding/page/onboarding.tsx", format: "iife", minify: true },
  "control-ui/assets/worker.js": { entry: "companions/control-ui/page/worker.ts", format: "esm" },
};

const PREACT = { jsx: "automatic", jsxImportSource: "preact" };

const benches = {
  "bench/main.js": "bench/main.ts",
  "chromium/bare-window.js": "bench/bare-window.ts",
  "chromium/browser-tab.js": "bench/browser-tab.ts",
  "chromium/agent-page.js": "bench/agent-page.ts",
};

/** The released application, as it ships. */
const application = {
  "application/dist/main.js": {
    entry: "hosts/electron/main.ts",
    platform: "node",
    format: "esm",
    target: "node22",
  },
  "application/dist/bridge.cjs": {
    entry: "hosts/electron/page/bridge.ts",
    platform: "browser",
    format: "cjs",
  },
  "application/dist/prompt.cjs": {
    entry: "hosts/electron/page/prompt.ts",
    platform: "browser",
    format: "cjs",
  },
  "application/dist/editor.cjs": {
    entry: "hosts/electron/page/editor.ts",
    platform: "browser",
    format: "cjs",
  },
};

async function bundle(target, entry, options) {
  const { outputFiles } = await build({
    absWorkingDir: root,
    entryPoints: [entry],
    outfile: join(out, target),
    write: false,
    bundle: true,
    logLevel: "warning",
    // The maps only name the source files, because these are there.
    sourcesContent: false,
    external: ["electron", "electron-updater", "esbuild", "playwright-core", "ws"],
    ...options,
  });
  await Promise.all(outputFiles.map(({ path, contents }) => replaceFile(path, contents)));
}

export async function replaceFile(path, contents, mode = 0o644) {
  const before = await readFile(path).catch(() => null);
  if (before?.equals(contents)) return;
  const part = `${path}.${process.pid}.part`;
  await mkdir(dirname(path), { recursive: true });
  await writeFile(part, contents);
  await chmod(part, mode);
  await rename(part, path);
}

async function copyTo(path, from) {
  const { mode } = await stat(from);
  await replaceFile(path, await readFile(from), mode);
}

export async function buildAll(options = {}) {
  await Promise.all([
    bundle("companions/gateway.cjs", "companions/gateway/main.ts", gateway),
    bundle("companions/browser-client.cjs", "companions/gateway/browse/protocol-client.ts", gateway),
    bundle("companions/services.js", "companions/services/main.ts", services),
    ...Object.entries({ ...programs, ...(options.bench ? benches : {}) }).map(([target, entry]) =>
      bundle(target, entry, { platform: "node", target: "node20", format: "esm", sourcemap: "linked" }),
    ),
    ...Object.entries(pages).map(([target, { entry, ...more }]) =>
      bundle(target, entry, { platform: "browser", target: "chrome120", ...PREACT, ...more }),
    ),
    ...(options.electron ? Object.entries(application) : []).map(([target, { entry, ...more }]) =>
      bundle(target, entry, more),
    ),
  ]);
  if (options.electron) {
    const [from, to] = [join(root, "app"), join(out, "application")];
    await copyTo(join(to, "package.json"), join(from, "package.json"));
    await copyFolder(join(from, "assets"), join(to, "assets"));
  }
  await buildResources();
}

/** The checkout in which a build from the sources finds the gateway. It may be in use, so nothing is removed from it. */
export async function buildCheckout() {
  const { installCheckout } = await import("../build/tools/install-runtime.js");
  const part = await mkdtemp(join(out, "checkout-"));
  const parts = { bundle: join(out, "companions", "gateway.cjs"), controlUi: join(out, "control-ui") };
  const { root: checkout, runnerDirectory } = await installCheckout(part, parts);
  const lasting = join(out, "unpackaged");
  await copyFolder(part, lasting);
  await rm(part, { recursive: true });
  const placeOf = (path) => join(lasting, relative(part, path));
  return { checkout: placeOf(checkout), runnerDirectory: placeOf(runnerDirectory) };
}

async function copyFolder(from, to) {
  for (const entry of await readdir(from, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath ?? entry.path, entry.name);
    if (entry.isFile()) await copyTo(join(to, relative(from, path)), path);
  }
}

async function buildResources() {
  const { appUpdateConfig } = await import("../build/tools/app-update-config.js");
  await replaceFile(join(out, "resources", "app-update.yml"), Buffer.from(appUpdateConfig()));
  const page = join(root, "companions", "control-ui");
  const controlUi = join(out, "control-ui");
  const copies = {
    "desktop.html": "desktop.html",
    "pellowmarsh-mark.png": "pellowmarsh-mark.png",
    "webui-artifact-manifest.json": "webui-artifact-manifest.json",
    "add.wasm": "assets/add.wasm",
  };
  await Promise.all(
    Object.entries(copies).map(([from, to]) => copyTo(join(controlUi, to), join(page, from))),
  );
  const { installRuntime } = await import("../build/tools/install-runtime.js");
  const resources = join(out, "resources");
  await Promise.all(
    ["boot.html", "boot.css"].map((name) => copyTo(join(resources, name), join(root, "app", "src", name))),
  );
  const part = await mkdtemp(join(out, "runtime-"));
  await installRuntime(part, { bundle: join(out, "companions", "gateway.cjs"), controlUi });
  await copyFolder(part, resources);
  await rm(part, { recursive: true });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll({ electron: true });
