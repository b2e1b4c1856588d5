import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { Socket } from "node:net";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { terminateWindowsProcessTree } from "../../gateway/stop/windows-process-tree.ts";
import {
  type GatewayRuntimes,
  RUNTIME_OUTPUT_ENVIRONMENT,
  runtimeCommandArgs,
} from "../../profile/recovery/gateway-runtime.ts";
import { cleanupSelectorArgs } from "./cleanup-commands.ts";
import type { DesktopCleanupReport } from "./cleanup-pages.ts";

const DESKTOP_CLEANUP_APPROVAL_LIMIT = 524_288;
const KILL_TIMEOUT_MS = 5_000;

export interface DeleteAllHelperDeps {
  readonly application: { readonly platform: NodeJS.Platform };
  readonly profiles: Pick<DesktopProfiles, "active" | "userDataDir">;
  readonly runtimes: Pick<GatewayRuntimes, "desktopChildEnvironment" | "resolveGatewayRuntime">;
}

/**
 * Deletes the user-data folder once this process has ended: only then nobody holds a file in there open. It waits for the
 * end of its input, which the operating system brings. So that pipe is never closed here, and a helper that is not wanted
 * any more must be killed: else it would delete after the next ordinary quit.
 */
export class DeleteAllHelper {
  readonly #child: ChildProcess;
  readonly #platform: NodeJS.Platform;

  private constructor(child: ChildProcess, platform: NodeJS.Platform) {
    this.#child = child;
    this.#platform = platform;
  }

  /** Completes when the helper knows what the user has approved, and which listing still has to hold. */
  static async start(
    { application, profiles, runtimes }: DeleteAllHelperDeps,
    { items, mode }: DesktopCleanupReport,
    fingerprint: string,
  ): Promise<DeleteAllHelper> {
    const places = items.map(({ kind, path }) => ({ kind, path }));
    const approval = JSON.stringify({ schema_version: 1, scope_fingerprint: fingerprint, items: places });
    if (Buffer.byteLength(approval) >= DESKTOP_CLEANUP_APPROVAL_LIMIT) {
      throw new Error("The confirmed cleanup inventory is too large for the exit handoff.");
    }
    const { userDataDir } = profiles;
    const runtime = await runtimes.resolveGatewayRuntime();
    const words = [
      ...["recovery", "cleanup-apply", ...cleanupSelectorArgs(userDataDir, mode), "--after-parent-exit"],
      ...["--transaction-id", "post-exit-reinspect", "--expected-revision", "0"],
      ...["--expected-scope-fingerprint", fingerprint, "--confirm-user-data", userDataDir, "--json"],
    ];
    const child = spawn(runtime.command, runtimeCommandArgs(runtime, words), {
      cwd: runtime.cwd,
      env: runtimes.desktopChildEnvironment(profiles.active, {
        ...RUNTIME_OUTPUT_ENVIRONMENT,
        PELLOWMARSH_RECOVERY_OFFLINE: "1",
      }),
      stdio: ["pipe", "ignore", "ignore"],
      detached: true,
      windowsHide: true,
    });
    const helper = new DeleteAllHelper(child, application.platform);
    try {
      await once(child, "spawn");
      await helper.#write(`${approval}\n`);
    } catch (error) {
      await helper.kill();
      throw error;
    }
    child.unref();
    if (child.stdin instanceof Socket) child.stdin.unref();
    return helper;
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  async kill(): Promise<void> {
    const { pid } = this.#child;
    const fallback = () => void this.#child.kill("SIGKILL");
    if (pid === undefined || this.#child.exitCode !== null || this.#child.signalCode !== null) return;
    if (this.#platform === "win32") {
      await terminateWindowsProcessTree({ pid, timeoutMs: KILL_TIMEOUT_MS, fallback });
      return;
    }
    try {
      // The helper leads a process group of its own. The minus sign ends the whole group.
      process.kill(-pid, "SIGKILL");
    } catch {
      fallback();
    }
  }

  #write(line: string): Promise<void> {
    const { stdin } = this.#child;
    return new Promise((resolve, reject) => {
      if (!stdin) return reject(new Error("The deletion could not be prepared."));
      stdin.once("error", reject);
      stdin.write(line, (error) => (error ? reject(error) : resolve()));
    });
  }
}
