/** Lays out the gateway runtime where the shell looks for it: packaged resources, or a source checkout with its runner. */
import { chmod, copyFile, cp, mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { GATEWAY_CHECKOUT_ENTRY, GATEWAY_CHECKOUT_INTERPRETER } from "../../app/core/wire-constants.ts";

export interface RuntimeParts {
  /** The bundled gateway program; its client for the browser lies beside it. */
  readonly bundle: string;
  /** The Node.js executable that runs it; this process's own by default. */
  readonly node?: string;
  /** The built Control UI's folder. */
  readonly controlUi?: string;
}

const BUNDLE_NAME = "pellowmarsh-gateway.cjs";
const CLIENT_NAME = "browser-client.cjs";

function shellQuoted(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}

async function writeScript(path: string, lines: readonly string[]): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, `${["#!/bin/sh", ...lines].join("\n")}\n`);
  await chmod(path, 0o755);
}

/** A script that becomes the gateway, so that the caller's child has the gateway's own process id. */
async function installLauncher(directory: string, { bundle, node = process.execPath }: RuntimeParts) {
  await mkdir(directory, { recursive: true });
  await copyFile(bundle, join(directory, BUNDLE_NAME));
  await copyFile(join(dirname(bundle), CLIENT_NAME), join(directory, CLIENT_NAME));
  if (process.platform === "win32") return installWindowsLauncher(directory, node);
  const launcher = join(directory, "pellowmarsh-gateway");
  await writeScript(launcher, [`exec ${shellQuoted(node)} "$(dirname "$0")/${BUNDLE_NAME}" "$@"`]);
  return launcher;
}

/**
 * Windows starts no scripts, so the launcher is Node.js itself under the gateway's name. Node.js takes the first argument for a
 * script in the working directory, which is the launcher's own folder. So there is a script for each of the gateway's first
 * words, which puts the word back among the arguments.
 */
async function installWindowsLauncher(directory: string, node: string) {
  // Without this file, the project's own manifest would turn the scripts into modules.
  await writeFile(join(directory, "package.json"), "{}");
  for (const word of ["gateway", "recovery", "migrate", "models"]) {
    const lines = [`process.argv.splice(2, 0, "${word}");`, `require("./${BUNDLE_NAME}");`];
    await writeFile(join(directory, word), `${lines.join("\n")}\n`);
  }
  const launcher = join(directory, "pellowmarsh-gateway.exe");
  await copyFile(node, launcher);
  return launcher;
}

/** Puts the packaged runtime into a resources directory; answers the executable's path. */
export async function installRuntime(resourcesDirectory: string, parts: RuntimeParts): Promise<string> {
  const root = join(resourcesDirectory, "runtime", "gateway");
  const launcher = await installLauncher(join(root, "pellowmarsh-gateway"), parts);
  if (parts.controlUi) await cp(parts.controlUi, join(root, "control-ui-dist"), { recursive: true });
  return launcher;
}

/**
 * What the project runner understands here: an entry script, the process clean-up, and the command line for pasting. The gateway
 * runs as its child, not in its place, as in a real checkout. The runner passes a request to end on to it, and waits.
 */
const RUNNER = [
  'here=$(dirname "$0")',
  'refuse() { echo "uv: this call is not known here" >&2; exit 2; }',
  '[ "$1" = run ] || refuse',
  "shift",
  'case "$1" in',
  "  --no-sync)",
  `    [ "$2 $3 $4" = "${GATEWAY_CHECKOUT_INTERPRETER} -m pellowmarsh.process_tree" ] || refuse`,
  "    shift 4",
  '    set -- --internal-child process-tree "$@" ;;',
  '  --directory) [ "$3" = pellowmarsh ] || refuse; shift 3 ;;',
  `  ${GATEWAY_CHECKOUT_INTERPRETER}) [ -f "$2" ] || refuse; shift 2 ;;`,
  "  *) refuse ;;",
  "esac",
  // A background process would otherwise read nothing.
  "exec 3<&0",
  '"$here/pellowmarsh-gateway" "$@" <&3 3<&- &',
  "gateway=$!",
  "exec 3<&-",
  "trap 'kill -TERM $gateway 2>/dev/null' TERM INT",
  // The trap interrupts a wait; only the gateway's own end counts.
  'wait "$gateway"; status=$?',
  'while kill -0 "$gateway" 2>/dev/null; do wait "$gateway"; status=$?; done',
  'exit "$status"',
];

export interface Checkout {
  /** For PELLOWMARSH_DESKTOP_REPO_ROOT. */
  readonly root: string;
  /** Goes first in PATH: it holds the project runner `uv`. */
  readonly runnerDirectory: string;
}

/** Makes the smallest source checkout from which the shell starts, and its project runner. */
export async function installCheckout(directory: string, parts: RuntimeParts): Promise<Checkout> {
  const root = join(directory, "checkout");
  const runnerDirectory = join(directory, "bin");
  const builtIndex = join("src", "pellowmarsh", "gateway", "static", "dist", "index.html");
  for (const file of ["pyproject.toml", builtIndex, GATEWAY_CHECKOUT_ENTRY]) {
    await mkdir(dirname(join(root, file)), { recursive: true });
    await writeFile(join(root, file), "");
  }
  const dist = join(root, "pellowmarsh-webui", "dist");
  if (parts.controlUi) await cp(parts.controlUi, dist, { recursive: true });
  await installLauncher(runnerDirectory, parts);
  await writeScript(join(runnerDirectory, "uv"), RUNNER);
  return { root, runnerDirectory };
}

/** Bundles the gateway program from its source, for tests that start it without a build. */
export async function bundleGateway(outfile: string): Promise<string> {
  const { build } = await import("esbuild");
  const programs = { "main.ts": outfile, "browse/protocol-client.ts": join(dirname(outfile), CLIENT_NAME) };
  for (const [entry, target] of Object.entries(programs)) {
    await build({
      entryPoints: [join(import.meta.dirname, entry)],
      outfile: target,
      bundle: true,
      platform: "node",
      target: "node20",
      format: "cjs",
      logLevel: "error",
    });
  }
  return outfile;
}
