/**
 * Where the gateway runtime is, and the environment that ties each of its processes to one profile. Nothing is cached:
 * a runtime that is installed or repaired later is found by the next call.
 */

import { dirname, join, posix, resolve, win32 } from "node:path";
import { messageOf } from "../../core/message-of.ts";
import type { DesktopProfilePaths } from "../../core/profile-paths.ts";
import { DesktopStartupError } from "../../core/startup-error.ts";
import { GATEWAY_CHECKOUT_ENTRY, GATEWAY_CHECKOUT_INTERPRETER } from "../../core/wire-constants.ts";
import { pathExists, pathIsDirectory, pathIsFile } from "./path-checks.ts";

export interface GatewayRuntime {
  readonly command: string;
  /** Always ends with "gateway" "run". Other modes drop these two words and add their own. */
  readonly args: readonly string[];
  readonly cwd: string;
  readonly mode: "bundled" | "dev";
}

export type ChildEnvironment = Record<string, string>;

/** Unbuffered UTF-8 output, which every child of the runtime needs. */
export const RUNTIME_OUTPUT_ENVIRONMENT: Readonly<ChildEnvironment> = {
  PYTHONUNBUFFERED: "1",
  PYTHONUTF8: "1",
  PYTHONIOENCODING: "utf-8:replace",
};

/** Access to the shell's own bridges. Only the spawn of the owned gateway puts them back. */
const BRIDGE_VARIABLES = [
  "PELLOWMARSH_DESKTOP_BROWSER_URL",
  "PELLOWMARSH_DESKTOP_BROWSER_TOKEN",
  "PELLOWMARSH_DESKTOP_ACCOUNT_URL",
  "PELLOWMARSH_DESKTOP_ACCOUNT_TOKEN",
];

export interface GatewayRuntimesDeps {
  readonly application: {
    readonly isPackaged: boolean;
    readonly platform: NodeJS.Platform;
    readonly appDir: string;
    readonly resourcesDir: string;
  };
  readonly environment: Readonly<NodeJS.ProcessEnv>;
  readonly homeDir: string;
}

function missing(what: string): DesktopStartupError {
  return new DesktopStartupError("runtime_missing", `runtime_root_missing: ${what}`);
}

/** The arguments of another mode of the same runtime. */
export function runtimeCommandArgs(runtime: GatewayRuntime, words: readonly string[]): string[] {
  return [...runtime.args.slice(0, -2), ...words];
}

export class GatewayRuntimes {
  readonly #deps: GatewayRuntimesDeps;
  /** Holds the packaged gateway and the Control UI's files. */
  readonly packagedRuntimeRoot: string;
  /** The source checkout that an unpackaged application runs from. */
  readonly repoRoot: string;

  constructor(deps: GatewayRuntimesDeps) {
    this.#deps = deps;
    const { application, environment } = deps;
    this.packagedRuntimeRoot = join(
      application.isPackaged ? application.resourcesDir : application.appDir,
      "runtime",
    );
    this.repoRoot = resolve(
      environment.PELLOWMARSH_DESKTOP_REPO_ROOT || join(application.appDir, "..", ".."),
    );
  }

  /** Fails with a message that begins with "runtime_root_missing: ". */
  async resolveGatewayRuntime(): Promise<GatewayRuntime> {
    const { application } = this.#deps;
    if (application.isPackaged) {
      const name = application.platform === "win32" ? "pellowmarsh-gateway.exe" : "pellowmarsh-gateway";
      const folder = join(this.packagedRuntimeRoot, "gateway");
      for (const command of [join(folder, "pellowmarsh-gateway", name), join(folder, name)]) {
        if (!(await pathIsFile(command))) continue;
        const cwd = dirname(command);
        return this.validateGatewayRuntime({ command, args: ["gateway", "run"], cwd, mode: "bundled" });
      }
    }
    try {
      await this.assertRepoRoot();
    } catch (error) {
      throw missing(messageOf(error));
    }
    const entry = join(this.repoRoot, GATEWAY_CHECKOUT_ENTRY);
    if (!(await pathIsFile(entry))) {
      throw missing(`Desktop Gateway entry not found at ${entry}`);
    }
    return this.validateGatewayRuntime({
      command: "uv",
      args: ["run", GATEWAY_CHECKOUT_INTERPRETER, entry, "gateway", "run"],
      cwd: this.repoRoot,
      mode: "dev",
    });
  }

  async validateGatewayRuntime(runtime: GatewayRuntime): Promise<GatewayRuntime> {
    if (!runtime.command.trim()) throw missing("Gateway command is empty");
    if (!(await pathIsDirectory(runtime.cwd))) {
      throw missing(`Gateway cwd does not exist: ${runtime.cwd}`);
    }
    if (runtime.mode === "bundled" && !(await pathIsFile(runtime.command))) {
      throw missing(`Gateway binary does not exist: ${runtime.command}`);
    }
    return runtime;
  }

  async assertRepoRoot(): Promise<void> {
    if (!(await pathExists(join(this.repoRoot, "pyproject.toml")))) {
      throw new Error(`Pellowmarsh checkout not found at ${this.repoRoot}`);
    }
    const controlUi = join(this.repoRoot, "src/pellowmarsh/gateway/static/dist/index.html");
    if (!(await pathExists(controlUi))) {
      throw new Error(
        `Built Control UI not found at ${controlUi}. ` +
          'Run "npm ci" and "npm run build" in the pellowmarsh-webui folder of the checkout first.',
      );
    }
  }

  /** The whole environment of one child. Neither the inherited variables nor the additions can untie it from its profile. */
  desktopChildEnvironment(
    profile: DesktopProfilePaths,
    additions: Readonly<ChildEnvironment> = {},
  ): ChildEnvironment {
    const result = new Map<string, readonly [string, string]>();
    // Windows finds a variable in any letter case, so two spellings must never stand side by side.
    const isWindows = this.#deps.application.platform === "win32";
    const key = (name: string) => (isWindows ? name.toUpperCase() : name);
    const set = (variables: Readonly<NodeJS.ProcessEnv>) => {
      for (const [name, value] of Object.entries(variables)) {
        if (value !== undefined) result.set(key(name), [name, value]);
      }
    };
    set(this.#deps.environment);
    for (const name of BRIDGE_VARIABLES) result.delete(key(name));
    set(additions);
    set({
      PELLOWMARSH_DESKTOP: "1",
      PELLOWMARSH_INSTALL_METHOD: "desktop",
      PELLOWMARSH_PROFILE_KIND: "desktop-primary",
      PELLOWMARSH_GATEWAY_CONFIG_PATH: join(profile.home, "config.toml"),
      // The runtime reads the home itself under this older name, and appends "state".
      PELLOWMARSH_STATE_DIR: profile.home,
    });
    return Object.fromEntries(result.values());
  }

  /** The gateway's search path: a windowed application inherits too little of the user's own. */
  desktopChildPath(): string {
    const { application, environment } = this.#deps;
    const isWindows = application.platform === "win32";
    const delimiter = isWindows ? ";" : ":";
    const inherited = splitPathValue(environment.PATH || environment.Path, delimiter);
    const fallbacks = isWindows ? this.#windowsFallbacks() : this.#posixFallbacks();
    return [...new Set([...inherited, ...fallbacks])].join(delimiter);
  }

  #windowsFallbacks(): string[] {
    const { LOCALAPPDATA, ProgramFiles, "ProgramFiles(x86)": programFilesX86 } = this.#deps.environment;
    const programs = [LOCALAPPDATA && win32.join(LOCALAPPDATA, "Programs"), ProgramFiles, programFilesX86];
    return programs.flatMap((folder) => (folder ? [win32.join(folder, "nodejs")] : []));
  }

  #posixFallbacks(): string[] {
    const home = this.#deps.homeDir;
    return [
      posix.join(home, ".local/bin"),
      posix.join(home, ".npm-global/bin"),
      "/opt/homebrew/bin",
      "/usr/local/bin",
      "/usr/bin",
      "/bin",
      "/usr/sbin",
      "/sbin",
    ];
  }
}

function splitPathValue(value: string | undefined, delimiter: string): string[] {
  return (value ?? "").split(delimiter).filter((part) => part !== "");
}
