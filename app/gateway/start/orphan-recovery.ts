import { type Clock, sleep, systemClock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopProfilePaths, DesktopProfiles } from "../../core/profile-paths.ts";
import { DesktopStartupError } from "../../core/startup-error.ts";
import type { StartupStages } from "../../core/startup-stages.ts";
import type { LaunchFiles } from "../launch-files.ts";
import {
  type DesktopGatewayOwnershipRecord,
  desktopProfileFingerprint,
  loadDesktopGatewayOwnershipRecord,
  requestVerifiedDesktopGatewayShutdown,
  waitForDesktopGatewayOwnershipRelease,
} from "../ownership/desktop-gateway-ownership.ts";
import { DesktopGatewayOwnershipVerificationCoordinator } from "../ownership/desktop-gateway-ownership-verification.ts";
import { desktopProcessStartIdentity } from "../ownership/process-start-identity.ts";
import type { GatewayLaunchInputs } from "./launch-inputs.ts";
import type { OrphanTasks } from "./orphan-tasks.ts";

/** As long as the gateway's own drain can take. */
const VERIFIED_ORPHAN_GATEWAY_RELEASE_TIMEOUT_MS = 80_000;
/** How a gateway that hangs is ended, and how long each way may take. */
const LAST_RESORTS = [
  ["SIGTERM", 10_000],
  ["SIGKILL", 2000],
] as const;
const LAST_RESORT_POLL_MS = 250;

function verifiedOrphanGatewayError(detail: string): Error {
  return new DesktopStartupError(
    "profile_in_use",
    `PELLOWMARSH_PROFILE_IN_USE: ${detail} The existing Gateway was left by an earlier Desktop process. ` +
      "Do not delete profile lock files; quit that Gateway and try again.",
  );
}

export interface OrphanGatewayRecoveryDeps {
  readonly log: DesktopLog;
  readonly stages: Pick<StartupStages, "observe">;
  readonly profiles: Pick<DesktopProfiles, "active">;
  readonly launchInputs: Pick<GatewayLaunchInputs, "desktopGatewayOwnershipDir">;
  readonly launchFiles: Pick<LaunchFiles, "leftBehind">;
  readonly tasks: Pick<OrphanTasks, "endOrphanTasks">;
  readonly clock?: Clock;
}

/**
 * Stops a gateway that an earlier run of the application left behind, so that the profile is free again. Only an instance that
 * proves itself is asked to stop. Any other gets no signal, and its record stays. One that did not answer or stop in time is
 * killed only when the user asks for a new gateway. When a gateway has gone, its tasks are ended, too.
 */
export class OrphanGatewayRecovery {
  readonly #deps: OrphanGatewayRecoveryDeps;
  readonly #verification: DesktopGatewayOwnershipVerificationCoordinator;
  readonly #clock: Clock;
  /** The nonces of gateways that seem to live, but did not answer or stop in time. */
  readonly #overdue = new Set<string>();

  constructor(deps: OrphanGatewayRecoveryDeps) {
    this.#deps = deps;
    this.#clock = deps.clock ?? systemClock;
    this.#verification = new DesktopGatewayOwnershipVerificationCoordinator({
      clock: this.#clock,
      onPidRecycled: ({ pid, port }) => deps.log("gateway_ownership_pid_recycled", { pid, port }),
      onVerificationFailed: ({ pid, port, instance_nonce }, diagnostic, exitReason) => {
        if (exitReason === "deadline") this.#overdue.add(instance_nonce);
        deps.log("gateway_ownership_not_verified", {
          phase: "orphan",
          pid,
          port,
          exitReason,
          ...diagnostic,
        });
      },
    });
  }

  /** Completes when no proven orphan holds the profile any more; fails when one did not stop. */
  async recoverVerifiedOrphanGatewayBeforeSpawn(
    profile: DesktopProfilePaths = this.#deps.profiles.active,
  ): Promise<void> {
    this.#deps.stages.observe("orphan-owner", { profileKind: profile.kind });
    const ownershipDir = this.#deps.launchInputs.desktopGatewayOwnershipDir(profile);
    const { status, record } = await loadDesktopGatewayOwnershipRecord(ownershipDir);
    if (status === "invalid") this.#deps.log("gateway_ownership_record_untrusted");
    if (record) {
      await this.#verification.runRecovery(ownershipDir, record, (current) =>
        this.#recover(profile, ownershipDir, current),
      );
    }
    const isOverdue = record !== null && this.#overdue.has(record.instance_nonce);
    // The next gateway can start while these tasks still run, so nothing waits for their end.
    void this.#deps.tasks.endOrphanTasks(ownershipDir, isOverdue ? record.instance_nonce : null);
  }

  /** For a user who asks for a new gateway while one that hangs keeps the profile. In any doubt nothing happens. */
  async endOverdueOrphan(): Promise<void> {
    for (const [signal, milliseconds] of LAST_RESORTS) {
      const orphan = await this.#overdueOrphan();
      if (!orphan) return;
      const { pid, port } = orphan;
      this.#deps.log("gateway_orphan_signalled", { pid, port, signal });
      try {
        process.kill(pid, signal);
      } catch {
        // It has just ended, or is not ours to end.
        return;
      }
      const deadline = this.#clock.monotonic() + milliseconds;
      while (this.#clock.monotonic() < deadline && (await this.#overdueOrphan())) {
        await sleep(this.#clock, LAST_RESORT_POLL_MS);
      }
    }
  }

  /**
   * The orphan, if it may be killed: its time is over, an earlier run has launched it for this profile, and its process is still
   * the same one.
   */
  async #overdueOrphan(): Promise<DesktopGatewayOwnershipRecord | null> {
    const { launchFiles, launchInputs, profiles } = this.#deps;
    const ownershipDir = launchInputs.desktopGatewayOwnershipDir(profiles.active);
    const { record } = await loadDesktopGatewayOwnershipRecord(ownershipDir);
    if (!record || !this.#overdue.has(record.instance_nonce)) return null;
    if (record.profile_fingerprint !== desktopProfileFingerprint(profiles.active.home)) return null;
    const launches = await launchFiles.leftBehind();
    if (!launches.some(({ nonce }) => nonce === record.instance_nonce)) return null;
    return (await desktopProcessStartIdentity(record.pid)) === record.start_identity ? record : null;
  }

  async #recover(
    profile: DesktopProfilePaths,
    ownershipDir: string,
    record: DesktopGatewayOwnershipRecord,
  ): Promise<void> {
    const { log } = this.#deps;
    const { pid, port, version } = record;
    this.#overdue.delete(record.instance_nonce);
    if (record.profile_fingerprint !== desktopProfileFingerprint(profile.home)) {
      log("gateway_ownership_profile_mismatch", { pid, port });
      return;
    }
    if (!(await this.#verification.verifyWhenReady(ownershipDir, record))) return;
    log("gateway_orphan_verified", { pid, port, version });
    if (!(await requestVerifiedDesktopGatewayShutdown(record))) {
      // It may have finished its own shutdown since the challenge.
      if ((await loadDesktopGatewayOwnershipRecord(ownershipDir)).status === "missing") return;
      throw verifiedOrphanGatewayError("The verified Gateway rejected the shutdown request.");
    }
    const released = await waitForDesktopGatewayOwnershipRelease(
      ownershipDir,
      record,
      VERIFIED_ORPHAN_GATEWAY_RELEASE_TIMEOUT_MS,
      undefined,
      this.#deps.clock,
    );
    log("gateway_orphan_shutdown_complete", { pid, port, released });
    if (released) return;
    this.#overdue.add(record.instance_nonce);
    throw verifiedOrphanGatewayError("The verified Gateway did not finish shutting down.");
  }
}
