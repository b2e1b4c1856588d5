import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, beforeAll, describe, test } from "vitest";
import { electronScenarios } from "./electron-scenarios.ts";

/** How long the program may take. After that, only what it has told so far counts. */
const READING_MS = 5 * 60_000;

const binary = installedBinary();

describe.skipIf(!binary)("electron", () => {
  const failures = new Map<string, string | null>();
  /** Why a scenario has no result. */
  let end = "The program has not begun.";
  let folder = "";
  let program: ChildProcess | null = null;

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), "pellowmarsh-contract-"));
    await bundle(folder);
    const flags = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
    const child = spawn(binary ?? "", [...flags, folder], {
      env: { ...process.env, CONTRACT_USER_DATA: join(folder, "user-data") },
      stdio: ["ignore", "pipe", "pipe"],
    });
    program = child;
    child.stderr.pipe(process.stderr);
    // The output's end may never come: whatever the program has started can outlive it, and keep it open.
    const signal = AbortSignal.timeout(READING_MS);
    for await (const line of createInterface({ input: child.stdout, signal })) {
      if (!line.startsWith('{"name"')) continue;
      const { name, failure } = JSON.parse(line);
      if (failure === undefined) end = `The program came no further than "${name}".`;
      else failures.set(name, failure);
      if (failures.size === electronScenarios.length) break;
    }
  }, READING_MS + 60_000);

  afterAll(async () => {
    program?.kill("SIGKILL");
    program?.stdout?.destroy();
    program?.stderr?.destroy();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  for (const { name } of electronScenarios) {
    test(name, () => {
      const failure = failures.has(name) ? failures.get(name) : end;
      if (failure) throw new Error(failure);
    });
  }
});

/** The engine's program, unless it was never fetched: asking its package for the path would fetch it. */
function installedBinary(): string | null {
  const home = dirname(createRequire(import.meta.url).resolve("electron/package.json"));
  const pathFile = join(home, "path.txt");
  if (!existsSync(pathFile)) return null;
  const path = join(home, "dist", readFileSync(pathFile, "utf8"));
  return existsSync(path) ? path : null;
}

async function bundle(folder: string): Promise<void> {
  const source = (path: string) => fileURLToPath(new URL(path, import.meta.url));
  const common = { bundle: true, external: ["electron"] };
  await mkdir(join(folder, "user-data"));
  await Promise.all([
    writeFile(
      join(folder, "package.json"),
      JSON.stringify({ name: "contract", type: "module", main: "main.js" }),
    ),
    build({
      ...common,
      entryPoints: [source("electron-run.ts")],
      outfile: join(folder, "main.js"),
      platform: "node",
      format: "esm",
    }),
    build({
      ...common,
      entryPoints: {
        bridge: source("../electron/page/bridge.ts"),
        editor: source("page/electron-editor.ts"),
        prompt: source("../electron/page/prompt.ts"),
      },
      outdir: folder,
      outExtension: { ".js": ".cjs" },
      platform: "browser",
      format: "cjs",
    }),
  ]);
}
