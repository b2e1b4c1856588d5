import type { BootStatus } from "../core/boot-status.ts";
import type { Clock } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import type { ExitState } from "../core/exit-state.ts";
import { messageOf } from "../core/message-of.ts";
import type { OpenFlowAuthority } from "../core/open-flow-authority.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import type { StartupStages } from "../core/startup-stages.ts";
import type { DesktopWriterAdmission } from "../core/writer-admission.ts";
import type { GatewayRuntimes } from "../profile/recovery/gateway-runtime.ts";
import { GatewayChildren } from "./gateway-children.ts";
import { GatewayConnection, type GatewayConnectionDeps } from "./gateway-connection.ts";
import type { GatewayTelemetry } from "./gateway-telemetry.ts";
import { LaunchFiles } from "./launch-files.ts";
import { GatewayProbes } from "./start/gateway-probes.ts";
import { GatewayReadinessGate } from "./start/gateway-readiness.ts";
import { GatewayRestart } from "./start/gateway-restart.ts";
import { type GatewayPause, GatewayReturn, type GatewayReturnDeps } from "./start/gateway-return.ts";
import { GatewaySpawn, type GatewaySpawnDeps } from "./start/gateway-spawn.ts";
import { GatewayStart } from "./start/gateway-start.ts";
import { LateReadiness, type LateReadinessDeps } from "./start/late-readiness.ts";
import { GatewayLaunchInputs, type GatewayPorts } from "./start/launch-inputs.ts";
import { OrphanGatewayRecovery } from "./start/orphan-recovery.ts";
import { OrphanTasks } from "./start/orphan-tasks.ts";
import { GatewayStop } from "./stop/gateway-stop.ts";
import { GatewayProcessCleanup } from "./stop/process-tree-cleanup.ts";
import type { StartProcess } from "./stop/windows-process-tree.ts";

/** What the supervision asks of the other rooms. */
export interface GatewayNeighbours
  extends Pick<GatewayConnectionDeps, "sendGatewayConnection" | "requestGateway" | "clearPreviewLeases">,
    Pick<
      GatewaySpawnDeps,
      | "secrets"
      | "onboarding"
      | "assertSupportedMacInstallLocation"
      | "prepareDesktopStartupConnection"
      | "loadDesktopCredential"
      | "runOnboarding"
      | "waitForAbandonedSave"
      | "startBrowserServer"
      | "startModelProxy"
      | "isAccountModelSource"
      | "desktopControlUiBasePath"
    >,
    Pick<LateReadinessDeps, "loadDesktopRendererIntoCurrentWindow">,
    Pick<GatewayReturnDeps, "openInBackground"> {
  /**
   * A restart has brought the gateway back, and there was no new request to open the application meanwhile. The boot status
   * becomes "ready" again, unless an open flow runs: that one will say so itself.
   */
  gatewayRestarted(): void;
}

export interface GatewaySupervisionDeps extends GatewayNeighbours {
  readonly platform: NodeJS.Platform;
  readonly environment: Readonly<NodeJS.ProcessEnv>;
  readonly applicationVersion: string;
  readonly desktopProcessStartedAt: number;
  readonly desktopRendererDistPath: string;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly startupLog: DesktopLog;
  readonly stages: StartupStages;
  readonly exit: ExitState;
  readonly writers: DesktopWriterAdmission;
  readonly openFlow: OpenFlowAuthority;
  readonly boot: BootStatus;
  readonly profiles: DesktopProfiles;
  readonly fileManager: GatewayConnectionDeps["fileManager"];
  readonly runtimes: GatewayRuntimes;
  readonly telemetry: GatewayTelemetry;
  /** Starts the system's own tools on Windows, and the clean-up helper elsewhere. */
  readonly spawnProcess?: StartProcess;
  readonly gatewayPorts?: GatewayPorts | undefined;
}

/** The local gateway from its launch to its exit. Makes the parts of the supervision, and connects those that need each other. */
export class GatewaySupervision {
  readonly children = new GatewayChildren();
  readonly inputs: GatewayLaunchInputs;
  readonly cleanup: GatewayProcessCleanup;
  readonly orphans: OrphanGatewayRecovery;
  readonly probes: GatewayProbes;
  readonly connection: GatewayConnection;
  readonly restart: GatewayRestart;
  readonly stop: GatewayStop;
  readonly readiness: GatewayReadinessGate;
  readonly lateReadiness: LateReadiness;
  readonly start: GatewayStart;
  readonly return: GatewayReturn;

  constructor(deps: GatewaySupervisionDeps) {
    const { children } = this;
    const inputs = new GatewayLaunchInputs(deps);
    const launchFiles = new LaunchFiles(deps);
    const cleanup = new GatewayProcessCleanup({ ...deps, launchFiles });
    const tasks = new OrphanTasks({ ...deps, launchFiles });
    const orphans = new OrphanGatewayRecovery({ ...deps, launchInputs: inputs, launchFiles, tasks });
    const probes = new GatewayProbes(deps);
    const joinGatewayProcessRetirements = () => cleanup.joinGatewayProcessRetirements();
    const markGatewayProcessReady: GatewaySpawnDeps["markGatewayProcessReady"] = (child) =>
      restart.markGatewayProcessReady(child);
    const cancelGatewayUnexpectedExitRestart = (reason: string, mustComeBack?: boolean) =>
      restart.cancelGatewayUnexpectedExitRestart(reason, mustComeBack);
    const publishTerminalGatewayExitError = (failure: unknown) => {
      Object.assign(connection.gatewayState, { status: "error", error: messageOf(failure) });
      deps.boot.sendBootError(failure);
      connection.publishGatewayConnection();
    };

    const connection = new GatewayConnection({ ...deps, children, cancelGatewayUnexpectedExitRestart });
    const restart: GatewayRestart = new GatewayRestart({
      ...deps,
      connection,
      publishTerminalGatewayExitError,
      ensureGatewayStarted: () => start.ensureGatewayStarted(),
      gatewayOwed: () => gatewayReturn.owe(),
    });
    const stop = new GatewayStop({
      ...deps,
      children,
      connection,
      cancelGatewayUnexpectedExitRestart,
      joinGatewayProcessRetirements,
      desktopMonitoredFetch: deps.telemetry.desktopMonitoredFetch,
      dropLateReadiness: () => lateReadiness.dropLateReadiness(),
    });
    const parts = { ...deps, children, connection, probes, stop, restart, inputs, cleanup, launchFiles };
    const readiness = new GatewayReadinessGate({ ...parts, markGatewayProcessReady });
    const lateReadiness = new LateReadiness({ ...parts, readiness });
    const handlers = {
      ...parts,
      publishTerminalGatewayExitError,
      hasExplicitGatewayPort: () => inputs.hasExplicitGatewayPort(),
    };
    const spawn = new GatewaySpawn({
      ...parts,
      readiness,
      launch: { ...parts, handlers },
      markGatewayProcessReady,
      joinGatewayProcessRetirements,
      recoverVerifiedOrphanGatewayBeforeSpawn: () => orphans.recoverVerifiedOrphanGatewayBeforeSpawn(),
    });
    const start: GatewayStart = new GatewayStart({
      ...parts,
      startGateway: (authority) => spawn.startGateway(authority),
      gatewayOwed: (revision) => gatewayReturn.owe(revision),
    });
    const gatewayReturn = new GatewayReturn({ ...parts, start, cancelGatewayUnexpectedExitRestart });

    this.inputs = inputs;
    this.cleanup = cleanup;
    this.orphans = orphans;
    this.probes = probes;
    this.connection = connection;
    this.restart = restart;
    this.stop = stop;
    this.readiness = readiness;
    this.lateReadiness = lateReadiness;
    this.start = start;
    this.return = gatewayReturn;
  }

  /** Keeps the gateway away while an operation needs the profile or the exit for itself. It comes back by itself. */
  pause(reason: string): GatewayPause {
    return this.return.pause(reason);
  }
}
