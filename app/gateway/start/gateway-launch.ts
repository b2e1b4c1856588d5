/*
 * Starts one gateway child for the active profile. A launch identity is made first and goes into
 * the child's environment; after the spawn it is filed under the child, where the readiness check
 * and the clean-up look it up. The connection is already "starting" before the child exists, and
 * the caller gets the child back with its handlers. There is no await on this path: one added
 * between the spawn and the handlers would let an early exit or error of the child go by unheard.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import type { StartupStages } from "../../core/startup-stages.ts";
import type { GatewayRuntime, GatewayRuntimes } from "../../profile/recovery/gateway-runtime.ts";
import type { GatewayChildren } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import { observeGatewayProcessLifecycle } from "../gateway-lifecycle.ts";
import type { LaunchFiles } from "../launch-files.ts";
import {
  createDesktopGatewayInstanceNonce,
  desktopProfileFingerprint,
} from "../ownership/desktop-gateway-ownership.ts";
import type { GatewayProcessCleanup } from "../stop/process-tree-cleanup.ts";
import { GatewayChildHandlers, type GatewayChildHandlersDeps } from "./gateway-child-handlers.ts";
import {
  type GatewayEnvironmentInput,
  gatewayChildEnvironment,
  gatewayCleanupContext,
} from "./gateway-environment.ts";
import { GatewayLogFile } from "./gateway-log-file.ts";
import type { GatewayRestart } from "./gateway-restart.ts";
import type { GatewayLaunchInputs } from "./launch-inputs.ts";

export interface GatewayLaunchDeps {
  readonly platform: NodeJS.Platform;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly startupLog: DesktopLog;
  readonly stages: StartupStages;
  /** When this process started, on the wall clock. */
  readonly desktopProcessStartedAt: number;
  readonly profiles: Pick<DesktopProfiles, "active" | "activeKey" | "configPath" | "logsDir">;
  readonly children: GatewayChildren;
  readonly connection: GatewayConnection;
  readonly restart: Pick<GatewayRestart, "attempt">;
  readonly inputs: Pick<GatewayLaunchInputs, "desktopGatewayOwnershipDir">;
  readonly cleanup: Pick<GatewayProcessCleanup, "gatewayProcessCleanupContexts">;
  readonly launchFiles: Pick<LaunchFiles, "forget" | "keep">;
  readonly runtimes: Pick<GatewayRuntimes, "desktopChildEnvironment" | "desktopChildPath">;
  readonly desktopRendererDistPath: string;
  readonly handlers: GatewayChildHandlersDeps;
}

export interface GatewayLaunchPlan extends Pick<GatewayEnvironmentInput, "keys" | "browser" | "account"> {
  readonly runtime: GatewayRuntime;
  readonly port: number;
  readonly controlUiBasePath: string;
}

export interface LaunchedGateway {
  readonly child: ChildProcess;
  readonly handlers: GatewayChildHandlers;
}

/**
 * Publishes the coming gateway and spawns its child. All of it happens in one go, so that a stop, a quit or an update
 * finds either no child or one with all its records.
 */
export function launchGateway(deps: GatewayLaunchDeps, plan: GatewayLaunchPlan): LaunchedGateway {
  const { children, clock, connection, platform, profiles, startupLog } = deps;
  const { port, runtime } = plan;
  const profile = profiles.active;
  const logPath = join(profiles.logsDir, "gateway.log");
  // This has to come before the log is opened: the log ignores stream errors, so a missing
  // directory would lose all output without a word. With recursive, a directory that exists
  // already is no error.
  mkdirSync(profiles.logsDir, { recursive: true, mode: 0o700 });
  const log = new GatewayLogFile(logPath);
  // The connection state, the child's environment and the lifecycle observer all get this same id,
  // so what they report can be matched to one launch.
  const instanceId = randomUUID();
  connection.gatewayState.logPath = logPath;
  connection.ownedGatewayControlUiBasePath = plan.controlUiBasePath;
  startupLog("gateway_starting", { operation: "spawn", port });
  const url = `http://127.0.0.1:${port}`;
  connection.transitionGatewayConnection({
    url,
    port,
    owned: true,
    status: "starting",
    error: null,
    instanceId,
  });
  deps.stages.observe("gateway-spawn", { operation: "spawn", port, runtimeMode: runtime.mode });

  // The readiness check later compares the gateway's record with this nonce, fingerprint and port,
  // so the child's environment and the stored context must come from the same object.
  const launch = {
    nonce: createDesktopGatewayInstanceNonce(),
    ownershipDir: deps.inputs.desktopGatewayOwnershipDir(profile),
    profileFingerprint: desktopProfileFingerprint(profile.home, platform),
    port,
  };
  // The names after the spread win over those of the plan. The object holds the keys too, but the
  // clean-up context picks only launch, profile and runtimes from it.
  const environment = { ...plan, platform, runtimes: deps.runtimes, profile, launch, instanceId };
  const env = gatewayChildEnvironment({ ...environment, controlUiDist: deps.desktopRendererDistPath });
  const serveArguments = ["--port", String(port), "--listen", "127.0.0.1", "--config", profiles.configPath];
  startupLog("gateway_spawn_requested", { port, runtimeMode: runtime.mode });
  // Kept before the spawn, so that no child runs without it; the catch below takes it back by its
  // nonce.
  if (platform !== "win32") deps.launchFiles.keep(launch);
  const spawnedAt = clock.wall();
  let child: ChildProcess;
  try {
    // Only arguments that Node.js refuses and some system errors throw here. A program that does
    // not exist gives a child without a pid and an "error" event later. In dev mode outside
    // Windows, detached makes the child the leader of its own process group, so that one signal
    // can reach its whole tree.
    child = spawn(runtime.command, [...runtime.args, ...serveArguments], {
      cwd: runtime.cwd,
      env,
      stdio: ["pipe", "pipe", "pipe"],
      detached: runtime.mode === "dev" && platform !== "win32",
      windowsHide: true,
    });
  } catch (error) {
    // The log's stream was opened before the spawn and would keep its file open, as no handlers
    // will exist to close it.
    log.close();
    deps.launchFiles.forget(launch.nonce);
    throw new Error(`gateway failed to start: ${reasonOf(error)}`);
  }
  const observer = observeGatewayProcessLifecycle(child, {
    instanceId,
    supervisorPid: process.pid,
    platform,
    restartAttempt: deps.restart.attempt,
    report: deps.log,
    clock,
  });
  children.diagnostics.set(child, observer);
  children.current = child;
  // Without this entry the ownership check answers false for the child, and it could not be
  // published.
  children.ownershipContexts.set(child, launch);
  if (platform !== "win32") {
    deps.cleanup.gatewayProcessCleanupContexts.set(child, gatewayCleanupContext(runtime, environment));
  }
  // Reuse and resume both compare this key with the active profile, and take over no gateway that
  // was started for another one.
  connection.gatewayProfileKey = profiles.activeKey;
  // The wall clock can be set back, so the elapsed time stops at zero: a start at 5000 and a
  // reading of 4800 give 0, not -200.
  deps.log("gateway_spawned", {
    elapsedMs: Math.max(0, clock.wall() - deps.desktopProcessStartedAt),
    profileKind: profile.kind,
    pid: child.pid,
    port,
    runtimeMode: runtime.mode,
    runtimeCommand: runtime.command,
    runtimeCwd: runtime.cwd,
  });
  if (runtime.mode === "dev") children.treeLeaders.add(child);
  return { child, handlers: new GatewayChildHandlers(deps.handlers, child, { log, port, spawnedAt }) };
}

/** Node.js quotes a value that it refuses, and this one may be a key. */
function reasonOf(error: unknown): string {
  // Refused arguments carry codes such as ERR_INVALID_ARG_VALUE, for instance for a key with a
  // null character, and get the fixed text. System errors such as EACCES do not match and keep
  // their own message.
  const isRefusal = error instanceof Error && "code" in error && String(error.code).startsWith("ERR_");
  return isRefusal ? "a key or a path holds a character that no program can be given" : messageOf(error);
}
