import { homedir } from "node:os";
import { createAccounts } from "../account/account.ts";
import { registerOperations } from "../bridge/register.ts";
import { SenderChecks } from "../bridge/sender-checks.ts";
import { createBrowserServer } from "../browser/browser-server.ts";
import { createGround } from "../core/ground.ts";
import { DESKTOP_RENDERER_SCHEME } from "../core/renderer-address.ts";
import { createFiles } from "../files/files.ts";
import { createGateway } from "../gateway/gateway.ts";
import { isForeignGateway } from "../gateway/gateway-state.ts";
import { MigrationSetupRecords } from "../maintenance/import/pending-setup-record.ts";
import { createMaintenance } from "../maintenance/maintenance.ts";
import { DesktopRecoveryState } from "../maintenance/recovery-state.ts";
import { createOnboarding, createOnboardingFlows } from "../onboarding/onboarding.ts";
import type { Platform } from "../platform/platform.ts";
import { createProfile, createSettings } from "../profile/profile.ts";
import { GatewayRuntimes } from "../profile/recovery/gateway-runtime.ts";
import { createTelemetry } from "../telemetry/telemetry.ts";
import { createUpdates } from "../update/updates.ts";
import { createWorkbench } from "../workbench/workbench.ts";
import { desktopControlUiBasePath } from "./control-ui/control-ui-base-path.ts";
import { RendererProtocol } from "./control-ui/renderer-protocol.ts";
import { createDisplay } from "./display.ts";
import { applicationLocations } from "./launch/locations.ts";
import { assertSupportedMacInstallLocation } from "./launch/mac-install.ts";
import { runInstance } from "./launch/run-instance.ts";
import { chooseUserDataDirectory } from "./launch/user-data-directory.ts";
import { createOpening } from "./opening/opening.ts";
import { createQuit } from "./quit/quit.ts";
import { settingsGatewayOf } from "./settings-gateway.ts";
import { keepLoopbackDirect, realProcess, type ShellProcess } from "./shell-process.ts";

/**
 * Makes the whole application and starts it: each room once, in the order in which they stand on each other. Before the
 * launch record nothing is written but the user-data directory, and before the instance lock there is no window.
 *
 * - `launch`: before there is a window: the user-data directory, the instance lock, and what a later launch brings
 * - `opening`: from the launch to a gateway that is ready, and the ways back when something fails
 * - `main-window`: the window, its guards, and its page's crashes
 * - `control-ui`: the private scheme that serves the Control UI's files and forwards its calls
 * - `quit`: closing the window, the tray, the end of the system's session, the quit
 */
export function startShell(platform: Platform, process: ShellProcess = realProcess): void {
  keepLoopbackDirect(process.environment);
  platform.schemes.declareSchemes([DESKTOP_RENDERER_SCHEME, "pellowmarsh-artifact"]);
  if (!chooseUserDataDirectory(platform)) return;
  const { application } = platform;
  const ground = createGround(application, process);

  const runtimes = new GatewayRuntimes({ ...ground, homeDir: homedir() });
  const telemetry = createTelemetry(ground, {
    repoRoot: runtimes.repoRoot,
    // Made further down.
    desktopReliabilityIsForeground: () => windows.desktopReliabilityIsForeground(),
  });
  const {
    accounts,
    registerUrl,
    handlers: accountHandlers,
  } = createAccounts(ground, platform, {
    // Made further down: these go in a circle.
    sendState: (state) => windows.send("onAccountState", state),
    activateMainWindow: (source) => opening.activation.activateMainWindow(source),
  });
  const workbench = createWorkbench(ground, platform, {
    telemetry,
    // Made further down: these go in a circle.
    gatewayState: () => gateway.connection.gatewayState,
    currentMainWindow: () => windows.currentMainWindow(),
    sendToControlUi: (event) => {
      const isOurs = !isForeignGateway(gateway.connection.gatewayState);
      if (isOurs && documents.isControlUiShown()) windows.send("onWorkbenchSurfaceEvent", event);
    },
  });
  const browserServer = createBrowserServer(ground, workbench.surfaces);
  const locations = applicationLocations(application, runtimes);
  const pendingSetups = new MigrationSetupRecords(ground);
  const onboarding = createOnboardingFlows(ground, platform, {
    ...locations,
    accounts,
    pendingSetups,
    registerUrl,
    // Made further down: these go in a circle.
    windows: () => windows,
  });
  const neighbours = { ...workbench, telemetry, accounts, browserServer, onboarding, pendingSetups };

  const display = createDisplay(ground, platform, {
    ...neighbours,
    ...locations,
    becameReady: process.becameReady,
  });
  const { documents, windows } = display;
  const recovery = new DesktopRecoveryState((event, state) => windows.send(event, state));
  const profile = createProfile(ground, platform.encryption, { runtimes, recovery });
  const rooms = { ...neighbours, ...locations, ...display, recovery };

  const { gateway, handlers: gatewayHandlers } = createGateway(
    ground,
    platform,
    profile,
    { ...rooms, gatewayPorts: process.gatewayPorts },
    {
      desktopControlUiBasePath,
      assertSupportedMacInstallLocation: () => assertSupportedMacInstallLocation(application),
      sendGatewayConnection: (snapshot) => {
        const isSent = documents.isControlUiShown() && windows.send("onGatewayConnectionChanged", snapshot);
        // The Control UI needs the new gateway's key before it asks for leases there.
        workbench.servedPreviews.gatewayChanged(snapshot);
        return isSent;
      },
      loadDesktopRendererIntoCurrentWindow: () => documents.loadDesktopRendererIntoCurrentWindow(),
      // Made further down: these go in a circle.
      requestGateway: (path) => protocol.requestGateway(path),
      prepareDesktopStartupConnection: () => settings.startupConnection.prepareDesktopStartupConnection(),
      gatewayRestarted: () => opening.openFlow.gatewayRestarted(),
      openInBackground: () => opening.openFlow.openInBackground(),
    },
  );
  const protocol = new RendererProtocol({ ...locations, gateway });
  const settingsGateway = settingsGatewayOf(gateway);
  const settings = createSettings(ground, profile, { ...rooms, gateway: settingsGateway });
  const updates = createUpdates(ground, platform, {
    ...rooms,
    ...profile,
    gateway,
    outside: process.updates,
    // Made further down: these go in a circle.
    leaving: () => leaving,
    createApplicationMenu: () => opening.menu.createApplicationMenu(),
    openOrResumeDesktopApp: () => opening.openOrResumeDesktopApp(),
  });
  const maintenance = createMaintenance(ground, platform, profile, {
    ...rooms,
    updates,
    ...settings,
    gateway,
    openOrResumeDesktopApp: () => opening.openOrResumeDesktopApp(),
  });
  const files = createFiles(ground, platform, {
    gateway,
    currentMainWindow: () => windows.currentMainWindow(),
  });
  const setUp = createOnboarding(ground, platform, {
    ...rooms,
    ...profile,
    ...settings,
    ...maintenance,
    gateway: settingsGateway,
  });
  const leaving = createQuit(ground, platform, {
    ...rooms,
    updates,
    gateway,
    isUnattended: process.isUnattended ?? false,
    revealDesktopApp: () => opening.activation.revealDesktopApp(),
  });
  const opening = createOpening(ground, platform, profile, {
    ...rooms,
    ...maintenance,
    ...leaving,
    updates,
    gateway,
  });

  const checks = new SenderChecks({
    ...locations,
    platform: application.platform,
    gateway: gateway.connection.gatewayState,
    currentMainWindow: () => windows.currentMainWindow(),
    currentOnboardingWindow: () => onboarding.flows.active?.window ?? null,
  });
  registerOperations(platform.bridge, (caller, sender) => checks.isTrusted(caller, sender), {
    ...accountHandlers,
    ...display.handlers,
    ...files.handlers,
    ...gatewayHandlers,
    ...leaving.handlers,
    ...maintenance.handlers,
    ...setUp.handlers,
    ...opening.handlers,
    ...settings.handlers,
    ...updates.handlers,
    ...workbench.handlers,
  });

  runInstance({
    ...ground,
    ...rooms,
    ...leaving,
    ...opening,
    updates,
    platform,
    process,
    protocol,
    secrets: profile.secrets,
  });
}
