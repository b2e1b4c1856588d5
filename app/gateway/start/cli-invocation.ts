import type { DesktopProfiles } from "../../core/profile-paths.ts";

export interface CliInvocation {
  readonly mode: "bundled" | "dev";
  /** The user appends a subcommand and pastes it into a terminal. */
  readonly prefix: string;
}

export interface CliInvocationInput {
  readonly platform: NodeJS.Platform;
  readonly mode: "bundled" | "dev";
  /** The runtime's executable, when it is bundled. */
  readonly binaryPath?: string;
  /** The source checkout, in development. */
  readonly repoRoot?: string;
  readonly stateDir: string;
  readonly configPath: string;
}

/** PowerShell takes five characters for a single quote, and each is escaped by doubling it. A POSIX shell knows only one. */
function quote(platform: NodeJS.Platform, value: string): string {
  return platform === "win32"
    ? `'${value.replace(/['\u2018\u2019\u201a\u201b]/g, "$&$&")}'`
    : `'${value.replaceAll("'", "'\\''")}'`;
}

/** The command that runs the gateway's own command line against the desktop profile instead of its default home. */
export function buildCliInvocation(input: CliInvocationInput): CliInvocation {
  const { platform, mode, binaryPath = "", repoRoot = "", stateDir, configPath } = input;
  const isWindows = platform === "win32";
  const assign = (name: string, value: string) =>
    isWindows ? `$env:${name} = ${quote(platform, value)}; ` : `${name}=${quote(platform, value)} `;
  const runner =
    mode === "bundled"
      ? `${isWindows ? "& " : ""}${quote(platform, binaryPath)}`
      : `uv run --directory ${quote(platform, repoRoot)} pellowmarsh`;
  const assignments =
    assign("PELLOWMARSH_STATE_DIR", stateDir) + assign("PELLOWMARSH_GATEWAY_CONFIG_PATH", configPath);
  return { mode, prefix: assignments + runner };
}

export interface CliInvocationDeps {
  readonly platform: NodeJS.Platform;
  readonly profiles: Pick<DesktopProfiles, "home" | "configPath">;
  /** In development the runtime works in the source checkout. */
  resolveGatewayRuntime(): Promise<{
    readonly command: string;
    readonly cwd: string;
    readonly mode: "bundled" | "dev";
  }>;
}

/** Answers the bridge operation of the same name. Without a runtime, it fails with the message that says so. */
export async function getCliInvocation(deps: CliInvocationDeps): Promise<CliInvocation> {
  const { command, cwd, mode } = await deps.resolveGatewayRuntime();
  return buildCliInvocation({
    platform: deps.platform,
    mode,
    ...(mode === "bundled" ? { binaryPath: command } : { repoRoot: cwd }),
    stateDir: deps.profiles.home,
    configPath: deps.profiles.configPath,
  });
}
