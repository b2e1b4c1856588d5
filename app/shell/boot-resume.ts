/*
 * Waits on for a gateway that is starting or already running, then shows the renderer in place of
 * the boot page. A run either joins the start that is under way or takes an authority, which is a
 * snapshot of the child, its profile key and the open-flow revision, and resumes that child.
 * Quitting, an update or a profile switch can come while the run awaits something, so the snapshot
 * is compared with the live state again before results are published. Success goes through
 * #publishReady; failure goes through #fail, which touches shared state only while the run still
 * holds.
 */
import type { BootActionResult } from "../core/boot-state.ts";
import { type BootStatus, DesktopStartupError } from "../core/boot-status.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import type { ExitState } from "../core/exit-state.ts";
import { messageOf } from "../core/message-of.ts";
import type { OpenFlowAuthority } from "../core/open-flow-authority.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import type { DesktopWriterAdmission } from "../core/writer-admission.ts";
import { type GatewayChildren, hasGatewayProcessExited } from "../gateway/gateway-children.ts";
import type { GatewayConnection } from "../gateway/gateway-connection.ts";
import { GatewayReadinessTimeoutError } from "../gateway/gateway-lifecycle.ts";
import type { GatewayState } from "../gateway/gateway-state.ts";
import type { GatewayTelemetry } from "../gateway/gateway-telemetry.ts";
import type { BootResumeAuthority } from "../gateway/late-readiness.ts";
import { GatewayStartSupersededError } from "../gateway/start-authority.ts";
import type { MainDocuments } from "./main-documents.ts";

export interface BootResumeDeps {
  readonly log: DesktopLog;
  readonly exit: ExitState;
  readonly openFlow: OpenFlowAuthority;
  readonly writers: Pick<DesktopWriterAdmission, "closed">;
  readonly profiles: Pick<DesktopProfiles, "activeKey">;
  readonly boot: BootStatus;
  readonly documents: MainDocuments;
  readonly children: GatewayChildren;
  readonly connection: GatewayConnection;
  readonly gateway: {
    /** The start that is under way and still wanted; null when there is none. */
    readonly gatewayStartPromise: Promise<GatewayState> | null;
    resumeOwnedGatewayStartup(isCurrent: () => boolean): Promise<GatewayState | null>;
    observeLateOwnedGatewayReadiness(): void;
    dropLateReadiness(): void;
  };
  readonly telemetry: GatewayTelemetry;
  /** The user may have unlocked the keychain meanwhile. */
  forgetSecretStorageChoice(): void;
  openOrResumeDesktopApp(): Promise<void>;
}

/**
 * The boot page's Resume: waits on for the gateway that is starting or alive, and adopts it. Unlike a retry it ends
 * nothing, and it takes no authority from anybody.
 */
export class BootResume {
  readonly #deps: BootResumeDeps;
  #running: Promise<BootActionResult> | null = null;

  constructor(deps: BootResumeDeps) {
    this.#deps = deps;
  }

  /** Answers the bridge operation of the same name: everybody who asks meanwhile gets the same answer. */
  resumeStartup(): Promise<BootActionResult> {
    // The slot is emptied after success and failure alike, so a later Resume begins a new run. The
    // callback runs in a later microtask, hence after this assignment.
    this.#running ??= this.resumeBootStartup().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  /** The right to bring up the living owned child; null when there is none. */
  currentBootResumeAuthority(): BootResumeAuthority | null {
    const { children, connection, openFlow } = this.#deps;
    const { gatewayProfileKey: profileKey, gatewayState } = connection;
    const child = children.current;
    // An external gateway gives no authority, nor does a child that has exited but is still the
    // current one.
    if (!child || !gatewayState.owned || profileKey === null || hasGatewayProcessExited(child)) return null;
    return { child, profileKey, openFlowRevision: openFlow.revision };
  }

  /**
   * Compares the snapshot with what holds now. The child is compared by identity, so a replacement
   * for the same profile does not pass. The profile key must match both the connection and the
   * active profile. An authority taken at revision 4 lapses once the revision is 5, even if child
   * and profile are unchanged.
   */
  bootResumeAuthorityIsCurrent({ child, profileKey, openFlowRevision }: BootResumeAuthority): boolean {
    const { children, connection, openFlow, profiles } = this.#deps;
    return (
      this.#mayAct() &&
      !children.stopping.has(child) &&
      children.current === child &&
      !hasGatewayProcessExited(child) &&
      connection.gatewayState.owned &&
      connection.gatewayProfileKey === profileKey &&
      profiles.activeKey === profileKey &&
      openFlow.revision === openFlowRevision
    );
  }

  #mayAct(): boolean {
    const { exit, writers } = this.#deps;
    return !exit.isQuitting && !exit.updateApplying && !writers.closed && exit.phase === "running";
  }

  async resumeBootStartup(): Promise<BootActionResult> {
    const { boot, documents, gateway, telemetry } = this.#deps;
    gateway.dropLateReadiness();
    this.#deps.forgetSecretStorageChoice();
    // Read once, before the first await: by the time the boot page has loaded, the property may be
    // null or hold another start.
    const joined = gateway.gatewayStartPromise;
    // It may fail before anybody waits for it below.
    joined?.catch(() => {});
    const authority = joined ? null : this.currentBootResumeAuthority();
    const attempt = authority ? telemetry.createGatewayStartTelemetryAttempt() : null;
    if (attempt) telemetry.gatewayStartTelemetryAttempt = attempt;
    // Ends only an attempt that this run created; a joined start has none here. The shared slot is
    // cleared only if it still holds this attempt, so a newer one stays.
    const finish = (failure?: unknown) => {
      if (!attempt) return;
      telemetry.finishGatewayStartTelemetry(attempt, failure);
      if (telemetry.gatewayStartTelemetryAttempt === attempt) telemetry.gatewayStartTelemetryAttempt = null;
    };

    boot.clearError();
    await documents.loadBootPage();
    // Without an authority this answers false. That is so for a joined start until it succeeds and
    // gets a new check below; if it fails, #fail just returns the error to the caller.
    let holds = () => authority !== null && this.bootResumeAuthorityIsCurrent(authority);
    // The authority may have lapsed while the boot page loaded. The run then leaves the gateway
    // alone and reports no error.
    if (authority && !holds()) {
      finish();
      return { ok: true };
    }
    try {
      const state = await (joined ?? (authority ? gateway.resumeOwnedGatewayStartup(holds) : null));
      // Null means that there was nothing to join or resume, or that resuming gave no state. Both
      // lead to a full opening, which is not awaited, so the boot page gets its answer at once.
      if (!state) {
        finish(new Error("Gateway ownership verification did not complete."));
        void this.#deps.openOrResumeDesktopApp();
        return { ok: true };
      }
      finish();
      if (joined) holds = this.#publishedGateway();
      // Awaited inside the try, so that a renderer that fails to load also ends in #fail.
      await this.#publishReady(holds);
      return { ok: true };
    } catch (failure) {
      finish(failure);
      return this.#fail(failure, holds());
    }
  }

  /** Whether the gateway that is published now stays so, be it our own child or an external one. */
  #publishedGateway(): () => boolean {
    const { connection, openFlow } = this.#deps;
    const { gatewayState } = connection;
    if (gatewayState.owned) {
      const authority = this.currentBootResumeAuthority();
      return () => authority !== null && this.bootResumeAuthorityIsCurrent(authority);
    }
    const open = openFlow.take();
    // The check below reads the same state object again but compares it with this copy, so an
    // object updated in place to another address no longer passes.
    const { url } = gatewayState;
    return () =>
      this.#mayAct() &&
      openFlow.isCurrent(open) &&
      gatewayState.status === "ready" &&
      !gatewayState.owned &&
      gatewayState.url === url;
  }

  async #publishReady(holds: () => boolean): Promise<void> {
    const { boot, documents, telemetry } = this.#deps;
    if (!holds()) return;
    await documents.loadDesktopRendererIntoCurrentWindow();
    // Asked again because loading takes time: a run that lapsed meanwhile must not announce
    // readiness.
    if (!holds()) return;
    boot.sendBootStatus("ready");
    telemetry.finishAppStartSuccess();
  }

  #fail(failure: unknown, holds: boolean): BootActionResult {
    const { boot, children, connection, gateway, log } = this.#deps;
    // A newer operation drives the gateway from here: nothing went wrong.
    if (failure instanceof GatewayStartSupersededError) return { ok: true };
    const error = messageOf(failure);
    if (!holds) {
      const code = failure instanceof DesktopStartupError ? { code: failure.code } : {};
      return { ok: false, error, ...code };
    }
    // A ready gateway keeps its status: the failure may have come from loading the renderer
    // afterwards, and then only the boot page shows the error.
    if (connection.gatewayState.status !== "ready") {
      connection.transitionGatewayConnection({ status: "error", error });
    }
    log("gateway_start_resume_failed", {
      gatewayPid: children.current?.pid,
      gatewayStatus: connection.gatewayState.status,
      error,
    });
    boot.sendBootError(error);
    if (failure instanceof GatewayReadinessTimeoutError) gateway.observeLateOwnedGatewayReadiness();
    return { ok: false, error };
  }
}
