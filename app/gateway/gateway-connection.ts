import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ExitState } from "../core/exit-state.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import type { StartupStages } from "../core/startup-stages.ts";
import type { FileManager } from "../platform/file-manager.ts";
import type { GatewayChildren } from "./gateway-children.ts";
import {
  type DesktopGatewayConnectionSnapshot,
  type GatewayState,
  initialGatewayState,
  type SandboxUpgradeReport,
} from "./gateway-state.ts";
import { desktopGatewayAuthToken, desktopProfileFingerprint } from "./ownership/desktop-gateway-ownership.ts";

/** The fields to replace; `null` clears the error. */
export interface GatewayConnectionTransition {
  readonly url?: string;
  readonly port?: number;
  readonly owned?: boolean;
  readonly status?: GatewayState["status"];
  readonly error?: string | null;
  readonly instanceId?: string | null;
}

export interface GatewayConnectionDeps {
  readonly exit: ExitState;
  readonly profiles: Pick<DesktopProfiles, "active" | "userDataDir">;
  readonly stages: StartupStages;
  readonly children: GatewayChildren;
  readonly fileManager: Pick<FileManager, "openPath" | "revealPath">;
  /** Sends to the main window while it shows the Control UI; answers false when it does not. */
  sendGatewayConnection(snapshot: DesktopGatewayConnectionSnapshot): boolean;
  /** Asks the gateway as the Control UI would. */
  requestGateway(pathAndQuery: string): Promise<Response>;
  clearPreviewLeases(): void;
  cancelGatewayUnexpectedExitRestart(reason: string): void;
}

const SUSPENDED_PHASES: readonly ExitState["phase"][] = ["draining", "terminating", "failed", "committed"];

/** The one record of the current gateway, and what the Control UI learns of it. Publish the record after each change. */
export class GatewayConnection {
  readonly #deps: GatewayConnectionDeps;
  readonly gatewayState: GatewayState = initialGatewayState();
  /**
   * Rises with every publication, also when nothing is sent. Compare it after a wait, to find out whether the gateway has
   * changed.
   */
  gatewayConnectionRevision = 0;
  /** The current launch, or the adoption of an external gateway. */
  gatewayConnectionInstanceId: string | null = null;
  /** The profile whose gateway is published. */
  gatewayProfileKey: string | null = null;
  ownedGatewayControlUiBasePath = "/control";
  #isRefreshingSandboxReport = false;

  constructor(deps: GatewayConnectionDeps) {
    this.#deps = deps;
  }

  /** During the exit the Control UI must stop reconnecting before the gateway's sockets close. */
  desktopGatewayConnectionSuspendedForExit(): boolean {
    return SUSPENDED_PHASES.includes(this.#deps.exit.phase);
  }

  desktopGatewayConnectionSnapshot(): DesktopGatewayConnectionSnapshot {
    const { url, owned, error, sandboxUpgrade } = this.gatewayState;
    const status = this.desktopGatewayConnectionSuspendedForExit() ? "stopped" : this.gatewayState.status;
    const isReady = status === "ready" && url !== "";
    const { children, profiles } = this.#deps;
    const context = children.current && children.ownershipContexts.get(children.current);
    return {
      schemaVersion: 1,
      revision: this.gatewayConnectionRevision,
      status,
      instanceId: this.gatewayConnectionInstanceId,
      profileFingerprint: desktopProfileFingerprint(profiles.active.home),
      httpUrl: url || null,
      ...(owned ? { controlUiBasePath: this.ownedGatewayControlUiBasePath } : {}),
      wsUrl: isReady ? `${url.replace(/^http/i, "ws")}/ws` : null,
      authToken: isReady && owned && context ? desktopGatewayAuthToken(context.nonce) : null,
      error: error ?? null,
      sandboxUpgrade,
    };
  }

  publishGatewayConnection(): void {
    this.gatewayConnectionRevision += 1;
    if (this.gatewayState.status !== "ready") this.gatewayState.sandboxUpgrade = null;
    const isSent = this.#deps.sendGatewayConnection(this.desktopGatewayConnectionSnapshot());
    if (isSent) this.#refreshMissingSandboxReport();
  }

  transitionGatewayConnection(transition: GatewayConnectionTransition): void {
    const { instanceId, error, ...fields } = transition;
    Object.assign(this.gatewayState, fields);
    if (error === null) delete this.gatewayState.error;
    else if (error !== undefined) this.gatewayState.error = error;
    if (instanceId !== undefined) this.gatewayConnectionInstanceId = instanceId;
    this.publishGatewayConnection();
  }

  /** Forgets a gateway that may no longer be used. */
  clearReusableGatewayState(): void {
    this.#deps.cancelGatewayUnexpectedExitRestart("Gateway state cleared");
    this.#deps.clearPreviewLeases();
    this.gatewayProfileKey = null;
    this.gatewayState.sandboxUpgrade = null;
    this.transitionGatewayConnection({
      url: "",
      port: 0,
      owned: false,
      status: "stopped",
      error: null,
      instanceId: null,
    });
  }

  /** Fetches the gateway's optional report on its sandbox. The connection stays valid without it. */
  async refreshSandboxUpgradeReport(): Promise<void> {
    const { gatewayState } = this;
    if (this.#isRefreshingSandboxReport || gatewayState.status !== "ready" || !gatewayState.url) return;
    this.#isRefreshingSandboxReport = true;
    const instanceId = this.gatewayConnectionInstanceId;
    try {
      const response = await this.#deps.requestGateway("/api/system/status");
      const report = response.ok ? parseSandboxUpgradeReport(await response.json()) : null;
      if (report && instanceId === this.gatewayConnectionInstanceId) {
        gatewayState.sandboxUpgrade = report;
        this.publishGatewayConnection();
      }
    } catch {
      // The report is optional.
    } finally {
      this.#isRefreshingSandboxReport = false;
    }
    // Another gateway took over meanwhile. It could not be asked for its own report while this request was running.
    if (instanceId !== this.gatewayConnectionInstanceId) this.#refreshMissingSandboxReport();
  }

  getGatewayStatus(): GatewayState {
    if (this.gatewayState.status === "ready") {
      this.#deps.stages.observe("tool-ready", { boundary: "gateway-status-ipc", observed: false });
    }
    return { ...this.gatewayState };
  }

  getGatewayConnection(): DesktopGatewayConnectionSnapshot {
    const snapshot = this.desktopGatewayConnectionSnapshot();
    if (snapshot.status === "ready" && snapshot.httpUrl) {
      const detail = { boundary: "gateway-connection-ipc", observed: false };
      this.#deps.stages.observe("websocket-connected", detail);
      this.#refreshMissingSandboxReport();
    }
    return snapshot;
  }

  /** Shows the gateway's log, or the desktop's own log when a start has failed before there was one. */
  async revealGatewayLog(): Promise<boolean> {
    const { fileManager, profiles } = this.#deps;
    const logsDir = join(profiles.userDataDir, "logs");
    const desktopLog = join(logsDir, "desktop.log");
    const path = this.gatewayState.logPath || (existsSync(desktopLog) ? desktopLog : null);
    if (path) {
      fileManager.revealPath(path);
      return true;
    }
    await fileManager.openPath(logsDir);
    return false;
  }

  #refreshMissingSandboxReport(): void {
    const isReady = this.gatewayState.status === "ready" && !this.desktopGatewayConnectionSuspendedForExit();
    if (isReady && !this.gatewayState.sandboxUpgrade) void this.refreshSandboxUpgradeReport();
  }
}

function parseSandboxUpgradeReport(body: unknown): SandboxUpgradeReport | null {
  if (typeof body !== "object" || body === null || !("sandboxUpgrade" in body)) return null;
  const report = body.sandboxUpgrade;
  if (typeof report !== "object" || report === null || Array.isArray(report)) return null;
  const { status, error } = report as { readonly status?: unknown; readonly error?: unknown };
  return {
    ...(typeof status === "string" ? { status } : {}),
    ...(typeof error === "string" || error === null ? { error } : {}),
  };
}
