import type { Handlers } from "../bridge/register.ts";
import type { Ground } from "../core/ground.ts";
import type { Platform } from "../platform/platform.ts";
import type { Profile } from "../profile/profile.ts";
import {
  type GatewayNeighbours,
  GatewaySupervision,
  type GatewaySupervisionDeps,
} from "./gateway-supervision.ts";
import { getCliInvocation } from "./start/cli-invocation.ts";

/** The rooms that the gateway's start goes through. */
export interface GatewayRooms
  extends Pick<
    GatewaySupervisionDeps,
    "boot" | "desktopRendererDistPath" | "gatewayPorts" | "telemetry" | "spawnProcess"
  > {
  readonly accounts: {
    desktopAccount(): { readonly proxy: { start: GatewayNeighbours["startModelProxy"] } };
    isModelSource: GatewayNeighbours["isAccountModelSource"];
  };
  readonly browserServer: { start: GatewayNeighbours["startBrowserServer"] };
  readonly onboarding: GatewayNeighbours["onboarding"] & {
    readonly flows: Pick<GatewayNeighbours, "waitForAbandonedSave"> & { readonly active: object | null };
    runOnboarding(isAwaitedByStart: boolean): ReturnType<GatewayNeighbours["runOnboarding"]>;
  };
  readonly previewLeases: { clear(): void };
}

/** The neighbours that the shell hands over itself: they are made later, or belong to the windows. */
type GatewayShell = Omit<
  GatewayNeighbours,
  | "clearPreviewLeases"
  | "isAccountModelSource"
  | "loadDesktopCredential"
  | "onboarding"
  | "runOnboarding"
  | "secrets"
  | "startBrowserServer"
  | "startModelProxy"
  | "waitForAbandonedSave"
>;

/**
 * The gateway's room: the supervision, and what the pages ask of it.
 *
 * - `start`: from the launch to a gateway that answers, the restart after a crash, and what an earlier shell has left
 * - `ownership`: the proof that a gateway is the one that this shell has started
 * - `stop`: who may end it, how long that may take, and the processes below it
 */
export function createGateway(
  ground: Ground,
  { fileManager }: Platform,
  profile: Profile,
  rooms: GatewayRooms,
  shell: GatewayShell,
) {
  const { application, profiles } = ground;
  const { accounts, browserServer, onboarding, previewLeases } = rooms;
  const gateway = new GatewaySupervision({
    ...ground,
    ...profile,
    ...rooms,
    ...shell,
    platform: application.platform,
    applicationVersion: application.version,
    fileManager,
    clearPreviewLeases: () => previewLeases.clear(),
    loadDesktopCredential: () => profile.credentials.loadDesktopCredential(),
    runOnboarding: () => onboarding.runOnboarding(true),
    waitForAbandonedSave: () => {
      // After the set-up, a flow is active only while its save still runs.
      if (onboarding.flows.active) rooms.boot.sendBootStatus("profile", "boot.settings");
      return onboarding.flows.waitForAbandonedSave();
    },
    startBrowserServer: () => browserServer.start(),
    startModelProxy: () => accounts.desktopAccount().proxy.start(),
    isAccountModelSource: () => accounts.isModelSource(),
  });
  const { connection } = gateway;
  const handlers = {
    getGatewayStatus: () => connection.getGatewayStatus(),
    getGatewayConnection: () => connection.getGatewayConnection(),
    revealGatewayLog: () => connection.revealGatewayLog(),
    getCliInvocation: () =>
      getCliInvocation({
        platform: application.platform,
        profiles,
        resolveGatewayRuntime: () => profile.runtimes.resolveGatewayRuntime(),
      }),
  } satisfies Partial<Handlers>;
  return { gateway, handlers };
}
