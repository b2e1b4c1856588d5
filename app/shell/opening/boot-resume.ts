import type { Authority } from "../../core/authority.ts";
import type { BootActionResult } from "../../core/boot-state.ts";
import type { BootStatus } from "../../core/boot-status.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import { DesktopStartupError } from "../../core/startup-error.ts";
import type { GatewayConnection } from "../../gateway/gateway-connection.ts";
import { GatewayReadinessTimeoutError } from "../../gateway/gateway-lifecycle.ts";
import type { GatewayState } from "../../gateway/gateway-state.ts";
import type { GatewayTelemetry } from "../../gateway/gateway-telemetry.ts";
import {
  type BootResumeAuthorityDeps,
  currentBootResumeAuthority,
} from "../../gateway/start/boot-resume-authority.ts";
import { GatewayStartSupersededError } from "../../gateway/start/start-authority.ts";
import type { MainDocuments } from "../main-documents.ts";

export interface BootResumeDeps extends BootResumeAuthorityDeps {
  readonly log: DesktopLog;
  readonly boot: BootStatus;
  readonly documents: MainDocuments;
  readonly connection: GatewayConnection;
  readonly gateway: {
    /** The start that is under way and still wanted; null when there is none. */
    readonly gatewayStartPromise: Promise<GatewayState> | null;
    resumeOwnedGatewayStartup(authority: Authority): Promise<GatewayState | null>;
    observeLateOwnedGatewayReadiness(): void;
    dropLateReadiness(): void;
    /** The gateway has to come back. */
    owe(): void;
    /** Brings it back as soon as nothing keeps it away any more. */
    settle(): void;
  };
  readonly telemetry: GatewayTelemetry;
  readonly surfaces: { readonly hasBrowserTabs: boolean };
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

  get isRunning(): boolean {
    return this.#running !== null;
  }

  /** Answers the bridge operation of the same name: everybody who asks meanwhile gets the same answer. */
  resumeStartup(): Promise<BootActionResult> {
    this.#running ??= this.resumeBootStartup().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  async resumeBootStartup(): Promise<BootActionResult> {
    const { boot, documents, gateway, openFlow, surfaces } = this.#deps;
    const { revision } = openFlow;
    gateway.dropLateReadiness();
    this.#deps.forgetSecretStorageChoice();
    const joined = gateway.gatewayStartPromise;
    // The start may fail before the code below waits for it.
    joined?.catch(() => {});
    let authority: Authority | null = joined ? null : currentBootResumeAuthority(this.#deps);
    // A start that is only joined reports itself.
    const finish = authority ? this.#beginReport() : () => {};

    boot.clearError();
    // The boot page would close the browser tabs, with all that the user has typed there. The Control UI tells of the start too.
    if (!surfaces.hasBrowserTabs) await documents.loadBootPage();
    if (authority && !authority.isCurrent()) {
      finish();
      return this.#giveWay(revision);
    }
    try {
      const state = await (joined ?? (authority ? gateway.resumeOwnedGatewayStartup(authority) : null));
      if (!state) {
        finish(new Error("Gateway ownership verification did not complete."));
        void this.#deps.openOrResumeDesktopApp();
        return { ok: true };
      }
      finish();
      if (joined) authority = this.#publishedGateway();
      if (authority) await this.#publishReady(authority);
      return { ok: true };
    } catch (failure) {
      finish(failure);
      // A newer operation drives the gateway from here: nothing went wrong.
      if (failure instanceof GatewayStartSupersededError) return this.#giveWay(revision);
      return this.#fail(failure, authority?.isCurrent() === true);
    }
  }

  /** Begins to report how this start goes. Answers what must be called at its end. */
  #beginReport(): (failure?: unknown) => void {
    const { telemetry } = this.#deps;
    const attempt = telemetry.createGatewayStartTelemetryAttempt();
    telemetry.gatewayStartTelemetryAttempt = attempt;
    return (failure) => {
      telemetry.finishGatewayStartTelemetry(attempt, failure);
      if (telemetry.gatewayStartTelemetryAttempt === attempt) telemetry.gatewayStartTelemetryAttempt = null;
    };
  }

  /** An authority that ends with the gateway that is published now, be it our own child or an external one. */
  #publishedGateway(): Authority | null {
    const { connection, exit, openFlow, writers } = this.#deps;
    const { gatewayState } = connection;
    if (gatewayState.owned) return currentBootResumeAuthority(this.#deps);
    const open = openFlow.take();
    const { url } = gatewayState;
    const isSameGateway = () =>
      gatewayState.status === "ready" && !gatewayState.owned && gatewayState.url === url;
    return { isCurrent: () => open.isCurrent() && exit.isStaying && !writers.closed && isSameGateway() };
  }

  async #publishReady(authority: Authority): Promise<void> {
    const { boot, documents, telemetry } = this.#deps;
    if (!authority.isCurrent()) return;
    await documents.loadDesktopRendererIntoCurrentWindow();
    if (!authority.isCurrent()) return;
    boot.sendBootStatus("ready");
    telemetry.finishAppStartSuccess();
  }

  /**
   * Another operation goes first. If it stops the gateway, it also brings it back, and a newer request to open the application
   * starts its own. But when the gateway lives on, nobody else would go on later. So its return is owed here, and it no longer
   * counts as ready: it is still to be proven anew.
   */
  #giveWay(revision: number): BootActionResult {
    const { connection, gateway, openFlow } = this.#deps;
    if (openFlow.revision === revision && currentBootResumeAuthority(this.#deps)) {
      connection.transitionGatewayConnection({ status: "starting", error: null });
      gateway.owe();
      gateway.settle();
    }
    return { ok: true };
  }

  #fail(failure: unknown, holds: boolean): BootActionResult {
    const { boot, children, connection, gateway, log } = this.#deps;
    const error = messageOf(failure);
    if (!holds) {
      const code = failure instanceof DesktopStartupError ? { code: failure.code } : {};
      return { ok: false, error, ...code };
    }
    if (connection.gatewayState.status !== "ready") {
      connection.transitionGatewayConnection({ status: "error", error });
    }
    log("gateway_start_resume_failed", {
      gatewayPid: children.current?.pid,
      gatewayStatus: connection.gatewayState.status,
      error,
    });
    boot.sendBootError(failure);
    if (failure instanceof GatewayReadinessTimeoutError) gateway.observeLateOwnedGatewayReadiness();
    return { ok: false, error };
  }
}
