/*
 * Wires the parts that bring the application up and hands back those the rest of the shell needs,
 * with the bridge handlers for boot state, Resume and Retry. The parts refer to each other in a
 * circle: the open flow creates the window and refreshes the menu, while activation and Resume
 * lead back to the open flow. Closures that look up their target only when called make that
 * possible.
 */
import { homedir } from "node:os";
import type { Handlers } from "../../bridge/register.ts";
import { createBrowserReloadGuard } from "../../browser/browser-reload-guard.ts";
import type { Ground } from "../../core/ground.ts";
import type { GatewaySupervision } from "../../gateway/gateway-supervision.ts";
import type { GatewayTelemetry } from "../../gateway/gateway-telemetry.ts";
import type { DesktopRecoveryState } from "../../maintenance/recovery-state.ts";
import type { Happening } from "../../platform/events.ts";
import type { Platform } from "../../platform/platform.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { Profile } from "../../profile/profile.ts";
import { ApplicationMenu, type ApplicationMenuDeps } from "../application-menu.ts";
import { downloadDiagnostics } from "../diagnostics-download.ts";
import type { Display } from "../display.ts";
import { Activation } from "../launch/activation.ts";
import { DeepLinks } from "../launch/deep-links.ts";
import { openMacKeychainAccess } from "../launch/mac-install.ts";
import { MainWindow, type MainWindowDeps } from "../main-window/main-window.ts";
import { trackDesktopReliabilityWindow } from "../main-window/reliability-window.ts";
import type { ShellTelemetry } from "../shell-telemetry.ts";
import { BootResume } from "./boot-resume.ts";
import { retryStartup } from "./boot-retry.ts";
import { OpenFlow, type OpenFlowDeps } from "./open-flow.ts";
import { openingGatewayOf } from "./opening-gateway.ts";

export interface OpeningRooms
  extends Omit<Display, "handlers">,
    Pick<MainWindowDeps, "accounts" | "appIconPath" | "mainWindowClose" | "previewLeases" | "sessionEnd">,
    Pick<ApplicationMenuDeps, "updates"> {
  readonly gateway: GatewaySupervision;
  readonly onboarding: OpenFlowDeps["onboarding"] & { readonly windowOpened: Happening<AppWindow> };
  readonly recovery: DesktopRecoveryState;
  readonly profileGate: Pick<OpenFlowDeps, "inspectActiveProfileBeforeStartup">;
  readonly surfaces: MainWindowDeps["surfaces"] & { closeBrowserTabs(): Promise<boolean> };
  readonly telemetry: ShellTelemetry & GatewayTelemetry;
}

/** How the application comes up: the open flow, its window, and everything that asks for them. */
export function createOpening(ground: Ground, platform: Platform, profile: Profile, rooms: OpeningRooms) {
  const { boot, gateway, profileGate, recovery, surfaces } = rooms;
  const { application } = platform;
  const { connection, children } = gateway;
  // Later spreads win: a room replaces a ground entry of the same name, and `platform` replaces
  // both.
  const room = { ...ground, ...rooms, platform };
  // `openFlow` is declared further down. This may be handed around now, but calling it before that
  // declaration has run would throw.
  const openOrResumeDesktopApp = () => openFlow.openOrResumeDesktopApp();
  const mainWindow = new MainWindow({
    ...room,
    guardBrowserReload: createBrowserReloadGuard(() => surfaces.closeBrowserTabs()),
    homeDir: homedir(),
  });
  // `gateway` has to come after the spread, since it replaces the whole supervision from `room`
  // with the narrow view. The open flow, Resume and Retry all get this same object.
  const booting = {
    ...room,
    children,
    connection,
    gateway: openingGatewayOf(gateway),
    forgetSecretStorageChoice: () => profile.secrets.invalidateSecretStorageBackendCache(),
    openOrResumeDesktopApp,
  };
  // `finally` rebuilds the menu after a failed inspection too, and passes the result or the
  // failure on unchanged. `menu` is created below, so no inspection may finish before this
  // function has run to its end.
  const openFlow = new OpenFlow({
    ...booting,
    createMainWindow: () => mainWindow.createMainWindow(),
    // What has changed in the profile since, like the switch for reporting, may bring or take entries.
    inspectActiveProfileBeforeStartup: () =>
      profileGate.inspectActiveProfileBeforeStartup().finally(() => menu.createApplicationMenu()),
  });
  const resume = new BootResume(booting);
  const activation = new Activation({ ...room, openOrResumeDesktopApp });
  const deepLinks = new DeepLinks({
    ...room,
    activateMainWindow: (source) => activation.activateMainWindow(source),
  });
  const menu = new ApplicationMenu({
    ...room,
    reloadDesktopWindow: (bypassCache) => mainWindow.reloadDesktopWindow(bypassCache),
    downloadDiagnostics: () => downloadDiagnostics(room),
  });
  // The menu is built again when the set-up window opens and once more when it closes, so that its
  // entries follow whether the set-up is there.
  rooms.onboarding.windowOpened.listen((window) => {
    trackDesktopReliabilityWindow(window, room);
    // Nothing may be reloaded behind the set-up.
    menu.createApplicationMenu();
    window.closed.listen(() => menu.createApplicationMenu());
  });
  const handlers = {
    // The gateway state is copied, so a caller can't change the connection's own object through
    // the snapshot. Opening counts as under way while either the open flow or Resume runs.
    getBootState: () => ({
      status: boot.status,
      error: boot.error,
      gateway: { ...connection.gatewayState },
      recovery: recovery.snapshot(),
      readyAt: boot.readyAt,
      isOpening: openFlow.isRunning || resume.isRunning,
    }),
    getPendingSessionDeepLink: () => deepLinks.getPendingSessionDeepLink(),
    openKeychainAccess: () => openMacKeychainAccess(application.platform, platform.fileManager),
    resumeStartup: () => resume.resumeStartup(),
    retryStartup: () => retryStartup(booting),
  } satisfies Partial<Handlers>;
  return { activation, deepLinks, menu, openFlow, openOrResumeDesktopApp, handlers };
}
