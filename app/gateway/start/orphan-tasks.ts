import { type Clock, systemClock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import type { GatewayRuntimes } from "../../profile/recovery/gateway-runtime.ts";
import type { LaunchFiles, LaunchScope } from "../launch-files.ts";
import { cleanupDesktopProcessTrees } from "../stop/process-tree-cleanup.ts";
import { DESKTOP_QUIT_TERMINATION_MS, DesktopQuitBudget } from "../stop/quit-budget.ts";
import { gatewayCleanupContext } from "./gateway-environment.ts";

export interface OrphanTasksDeps {
  readonly log: DesktopLog;
  readonly profiles: Pick<DesktopProfiles, "active">;
  readonly runtimes: Pick<
    GatewayRuntimes,
    "desktopChildEnvironment" | "desktopChildPath" | "resolveGatewayRuntime"
  >;
  readonly launchFiles: Pick<LaunchFiles, "forget" | "leftBehind">;
  readonly clock?: Clock;
}

/**
 * Ends the tasks that an earlier run of the application has left at work, because it was killed or could not end them in
 * time. What cannot be ended now is tried again with the next start.
 */
export class OrphanTasks {
  readonly #deps: OrphanTasksDeps;
  readonly #running = new Set<string>();

  constructor(deps: OrphanTasksDeps) {
    this.#deps = deps;
  }

  /** Cleans up after the launches of one profile, but not after the one whose gateway may still live. Never fails. */
  async endOrphanTasks(ownershipDir: string, livingNonce: string | null): Promise<void> {
    const launches = (await this.#deps.launchFiles.leftBehind()).filter(
      (launch) =>
        launch.ownershipDir === ownershipDir &&
        launch.nonce !== livingNonce &&
        !this.#running.has(launch.nonce),
    );
    if (launches.length === 0) return;
    for (const { nonce } of launches) this.#running.add(nonce);
    const budget = new DesktopQuitBudget(0, DESKTOP_QUIT_TERMINATION_MS, this.#deps.clock ?? systemClock);
    try {
      await Promise.all(launches.map((launch) => this.#cleanUp(launch, budget)));
    } catch (error) {
      this.#deps.log("orphan_gateway_process_cleanup_failed", { error: messageOf(error) });
    } finally {
      budget.dispose();
      for (const { nonce } of launches) this.#running.delete(nonce);
    }
  }

  async #cleanUp(launch: LaunchScope, budget: DesktopQuitBudget): Promise<void> {
    const { launchFiles, log, profiles, runtimes } = this.#deps;
    const runtime = await runtimes.resolveGatewayRuntime();
    const context = gatewayCleanupContext(runtime, { launch, profile: profiles.active, runtimes });
    const complete = await cleanupDesktopProcessTrees(context, budget);
    if (complete) launchFiles.forget(launch.nonce);
    log("orphan_gateway_process_cleanup", { complete });
  }
}
