/** Starts the real program for tests, from its source, in directories of its own; ends and removes everything afterwards. */
import { type ChildProcess, spawn } from "node:child_process";
import { createHmac, randomBytes, randomInt, randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { ControlDirectory } from "../common/control.ts";
import { bundleGateway, installRuntime } from "./install.ts";
import { startIdentity } from "./process-identity.ts";

export interface Finished {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
  readonly output: string;
}

/** A runtime laid out as in the released application. */
export async function installTestRuntime() {
  const directory = mkdtempSync(join(tmpdir(), "gateway-runtime-"));
  const bundle = await bundleGateway(join(directory, "gateway.cjs"));
  const launcher = await installRuntime(directory, { bundle });
  return { directory, bundle, launcher, remove: () => rmSync(directory, { recursive: true, force: true }) };
}

/**
 * Ten free ports in a row that no other test gets, in this run or another on the same computer: the port before them
 * stays taken until this process ends. Systems hand out none of these by themselves.
 */
export async function freeGatewayPorts(): Promise<{ readonly first: number; readonly last: number }> {
  const guard = 20_000 + 11 * randomInt(1_100);
  const listeners: Server[] = [];
  try {
    for (let port = guard; port <= guard + 10; port++) {
      const listener = createServer().listen({ port, host: "127.0.0.1", exclusive: true });
      await once(listener, "listening");
      listeners.push(listener);
    }
  } catch {
    for (const listener of listeners) listener.close();
    return freeGatewayPorts();
  }
  listeners.shift()?.unref();
  await Promise.all(listeners.map((listener) => new Promise((resolve) => listener.close(resolve))));
  return { first: guard + 1, last: guard + 10 };
}

export async function freePort(): Promise<number> {
  return (await freeGatewayPorts()).first;
}

export function finished(child: ChildProcess): Promise<Finished> {
  let output = "";
  child.stdout?.on("data", (chunk) => {
    output += chunk;
  });
  child.stderr?.resume();
  return new Promise((resolve) => child.once("close", (code, signal) => resolve({ code, signal, output })));
}

/** A process that has ended counts as gone, even while its parent has not taken note of that. */
export function isProcessAlive(pid: number): boolean {
  return startIdentity(pid) !== null;
}

/** One profile in a user-data directory of its own, with its launches. */
export class TestProfile {
  readonly userData = mkdtempSync(join(tmpdir(), "gateway-profile-"));
  readonly home = join(this.userData, "pellowmarsh");
  readonly config = join(this.home, "config.toml");
  readonly credential = join(this.userData, "desktop-credential.json");
  readonly ownership = join(this.userData, "gateway-ownership", "test");
  readonly record = join(this.ownership, "desktop-gateway.json");
  readonly control = new ControlDirectory(join(this.userData, "control"));
  readonly nonce = randomBytes(32).toString("base64url");
  readonly instanceId = randomUUID();
  /** More variables for the profile's programs. */
  environment: NodeJS.ProcessEnv = {};
  readonly #launcher: string;
  readonly #children: ChildProcess[] = [];

  constructor(launcher: string, config: string | null = '[llm]\napi_key_env = "TEST_KEY"\n') {
    this.#launcher = launcher;
    if (config === null) return;
    mkdirSync(join(this.home, "state"), { recursive: true });
    mkdirSync(join(this.home, "workspace"));
    writeFileSync(
      join(this.home, "desktop-layout-v2.json"),
      '{"schema_version":2,"migratedAt":"","moved":[]}',
    );
    writeFileSync(this.config, config);
  }

  read(path: string): string | null {
    return existsSync(path) ? readFileSync(path, "utf8") : null;
  }

  /** When `input` is null, the program's standard input stays open until the test ends it. */
  run(words: readonly string[], input: string | null = "", command = this.#launcher): ChildProcess {
    const child = spawn(command, words, {
      // The shell, too, starts the program in its own folder, and on Windows it needs that.
      cwd: dirname(command),
      env: {
        PATH: process.env.PATH,
        TEST_KEY: "sk-very-secret",
        PELLOWMARSH_STATE_DIR: this.home,
        PELLOWMARSH_DESKTOP_GATEWAY_INSTANCE_NONCE: this.nonce,
        PELLOWMARSH_DESKTOP_GATEWAY_INSTANCE_ID: this.instanceId,
        PELLOWMARSH_DESKTOP_GATEWAY_OWNERSHIP_DIR: this.ownership,
        ...this.control.environment,
        ...this.environment,
      },
    });
    this.#children.push(child);
    child.stdin?.on("error", () => {});
    if (input !== null) child.stdin?.end(input);
    return child;
  }

  serve(port: number): ChildProcess {
    const where = ["--port", `${port}`, "--listen", "127.0.0.1", "--config", this.config];
    return this.run(["gateway", "run", ...where], null);
  }

  async recover(command: string, options: readonly string[] = [], input = "") {
    const child = this.run(["recovery", command, "--home", this.home, ...options, "--json"], input);
    const { output, ...end } = await finished(child);
    return { ...end, answer: output ? JSON.parse(output) : null };
  }

  /** The options that bind a command to the profile's present state. */
  async binding(): Promise<string[]> {
    const { answer } = await this.recover("inspect");
    return ["--transaction-id", answer.transaction_id ?? "", "--expected-revision", `${answer.revision}`];
  }

  /** A proof over a text that the test spells out. */
  proof(covered: string): string {
    return createHmac("sha256", this.nonce).update(covered).digest("hex");
  }

  get authorization(): string {
    return `Bearer ${this.proof("pellowmarsh-desktop-gateway-auth-v1")}`;
  }

  /** Starts a task that only the clean-up can end; answers its process id. */
  async startTask(port: number): Promise<number> {
    const response = await fetch(`http://127.0.0.1:${port}/api/companion/tasks`, {
      method: "POST",
      headers: { authorization: this.authorization },
      body: JSON.stringify({ kind: "running", seconds: 60, keep: true }),
    });
    const { pid } = (await response.json()) as { readonly pid: number };
    return pid;
  }

  async cleanUp(timeoutMs = 5_000): Promise<Finished> {
    const request = { ownership_dir: this.ownership, instance_nonce: this.nonce, timeout_ms: timeoutMs };
    const words = ["--internal-child", "process-tree", "--desktop-quit-cleanup"];
    return finished(this.run(words, `${JSON.stringify(request)}\n`));
  }

  async remove(): Promise<void> {
    this.control.setFaults([]);
    if (existsSync(this.ownership)) await this.cleanUp();
    const living = this.#children.filter(
      ({ exitCode, signalCode }) => exitCode === null && signalCode === null,
    );
    await Promise.all(
      living.map((child) => {
        child.kill("SIGKILL");
        return new Promise((resolve) => child.once("exit", resolve));
      }),
    );
    // The helpers of a killed gateway may still write their last lines. `rmSync` would try again, but leave those where they are.
    await rm(this.userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  }
}
