import { homedir } from "node:os";
import { createAccounts } from "../account/account.ts";
import { registerOperations } from "../bridge/register.ts";
import { SenderChecks } from "../bridge/sender-checks.ts";
import { createBrowserReloadGuard } from "../browser/browser-reload-guard.ts";
import { createBrowserServer } from "../browser/browser-server.ts";
import { BootStatus } from "../core/boot-status.ts";
import { createDesktopLog, createDesktopStartupLog } from "../core/desktop-log.ts";
import { DesktopPreferencesStore } from "../core/desktop-preferences-store.ts";
import { ExitState } from "../core/exit-state.ts";
import { Leaving } from "../core/leaving.ts";
import { DesktopLocale } from "../core/locale.ts";
import type { MessageKey } from "../core/messages/en.ts";
import { OpenFlowAuthority } from "../core/open-flow-authority.ts";
import { DesktopProfiles } from "../core/profile-paths.ts";
import { DESKTOP_RENDERER_SCHEME } from "../core/renderer-address.ts";
import { StartupStages } from "../core/startup-stages.ts";
import { DesktopWriterAdmission } from "../core/writer-admission.ts";
import { GatewaySupervision } from "../gateway/gateway-supervision.ts";
import { RecoveryOperations } from "../maintenance/recovery-operations.ts";
import { DesktopRecoveryState } from "../maintenance/recovery-state.ts";
import { StartupProfileGate } from "../maintenance/startup-profile-gate.ts";
import { Onboarding } from "../onboarding/onboarding.ts";
import type { Platform } from "../platform/platform.ts";
import { CredentialStore } from "../profile/credential-store.ts";
import { GatewayRuntimes } from "../profile/gateway-runtime.ts";
import { NetworkObservability } from "../profile/network-observability.ts";
import { RecoveryRunner } from "../profile/recovery-runner.ts";
import { SecretStorage } from "../profile/secret-storage.ts";
import { SettingsSave } from "../profile/settings-save.ts";
import { SettingsTransaction } from "../profile/settings-transaction.ts";
import { StartupConnection } from "../profile/startup-connection.ts";
import { inspectDesktopStartupMetadata } from "../profile/startup-preflight.ts";
import { createTelemetry, type SilentTelemetry } from "../telemetry/silent-telemetry.ts";
import { DesktopUpdates } from "../update/updates.ts";
import { createWorkbench } from "../workbench/workbench.ts";
import { Activation } from "./activation.ts";
import { ApplicationMenu } from "./application-menu.ts";
import { BootResume } from "./boot-resume.ts";
import { retryStartup } from "./boot-retry.ts";
import { bridgeHandlers } from "./bridge-handlers.ts";
import { desktopControlUiBasePath } from "./control-ui-base-path.ts";
import { DeepLinks } from "./deep-links.ts";
import { DesktopWindows } from "./desktop-windows.ts";
import { downloadDiagnostics } from "./diagnostics-download.ts";
import { applicationLocations } from "./locations.ts";
import { assertSupportedMacInstallLocation } from "./mac-install.ts";
import { MainDocuments } from "./main-documents.ts";
import { MainWindow } from "./main-window.ts";
import { MainWindowClose } from "./main-window-close.ts";
import { NativeTheme } from "./native-theme.ts";
import { OpenFlow } from "./open-flow.ts";
import { appStartFailureStage } from "./open-pass.ts";
import { openingGatewayOf } from "./opening-gateway.ts";
import { DesktopQuit } from "./quit/desktop-quit.ts";
import { DesktopQuitDialog } from "./quit/quit-dialog.ts";
import { RendererProtocol } from "./renderer-protocol.ts";
import { runInstance } from "./run-instance.ts";
import { settingsGatewayOf } from "./settings-gateway.ts";
import { realProcess, type ShellProcess } from "./shell-process.ts";
import type { ShellTelemetry } from "./shell-telemetry.ts";
import { chooseUserDataDirectory } from "./user-data-directory.ts";
import { WindowsSessionEnd } from "./windows-session-end.ts";
import { WindowsTray } from "./windows-tray.ts";

/**
 * Builds the whole application and starts it. Everything long-lived is made here, once, and gets what it uses; a function
 * stands where a room needs one that is made further down. Before the launch record nothing is written but the user-data
 * directory, and before the instance lock there is no window.
 */
export function startShell(platform: Platform, process: ShellProcess = realProcess): void {
  platform.schemes.declareSchemes([DESKTOP_RENDERER_SCHEME, "pellowmarsh-artifact"]);
  chooseUserDataDirectory(platform);
  const { application } = platform;
  const { clock, environment } = process;
  const desktopProcessStartedAt = clock.wall();

  // The ground floor: what every room stands on.
  const log = createDesktopLog(application);
  const startupLog = createDesktopStartupLog(log, clock, desktopProcessStartedAt);
  const stages = new StartupStages(clock, startupLog);
  const exit = new ExitState();
  const leaving = new Leaving(log);
  const profiles = new DesktopProfiles(application);
  const writers = new DesktopWriterAdmission();
  const openFlow = new OpenFlowAuthority(exit, profiles);
  const locale = new DesktopLocale(application);
  const text = (key: MessageKey) => locale.text(key);
  const ground = {
    clock,
    environment,
    log,
    startupLog,
    stages,
    exit,
    leaving,
    profiles,
    writers,
    openFlow,
    locale,
    text,
  };

  // The neighbours that nobody else has to be there for.
  const telemetry: SilentTelemetry & ShellTelemetry = createTelemetry(ground);
  const onboarding = new Onboarding();
  const accounts = createAccounts(ground);
  const updates = new DesktopUpdates(application.version);
  const { previewLeases, surfaces } = createWorkbench(ground);
  const browserServer = createBrowserServer(ground);
  const guardBrowserReload = createBrowserReloadGuard(() => surfaces.closeBrowserTabs());
  const runtimes = new GatewayRuntimes({ application, environment, homeDir: homedir() });
  const locations = applicationLocations(application, runtimes);

  // The windows and what they show.
  const windows = new DesktopWindows({
    theme: platform.theme,
    windows: platform.windows,
    onboardingWindow: () => onboarding.onboardingWindow,
  });
  const documents = new MainDocuments(windows, locations.bootPagePath);
  const boot = new BootStatus(
    {
      ...ground,
      send: (...news) => windows.send(...news),
      phaseChanged: (phase) => {
        telemetry.observeAppStartStage(appStartFailureStage(phase));
        if (phase === "ready") process.becameReady?.();
      },
    },
    desktopProcessStartedAt,
  );
  const nativeTheme = new NativeTheme({ theme: platform.theme, windows });

  // The profile, and the gateway that serves it.
  const secrets = new SecretStorage({ ...ground, application, encryption: platform.encryption });
  const recovery = new DesktopRecoveryState((event, state) => windows.send(event, state));
  const runner = new RecoveryRunner({ ...ground, recovery, runtimes });
  const networkObservability = new NetworkObservability(ground);
  const credentials = new CredentialStore({ profiles, secrets, networkObservability });
  const gateway = new GatewaySupervision({
    ...ground,
    ...locations,
    platform: application.platform,
    applicationVersion: application.version,
    gatewayPorts: process.gatewayPorts,
    desktopProcessStartedAt,
    boot,
    runtimes,
    secrets,
    telemetry,
    onboarding,
    fileManager: platform.fileManager,
    desktopControlUiBasePath,
    sendGatewayConnection: (snapshot) =>
      documents.isControlUiShown() && windows.send("onGatewayConnectionChanged", snapshot),
    requestGateway: (path) => protocol.requestGateway(path),
    clearPreviewLeases: () => previewLeases.clear(),
    assertSupportedMacInstallLocation: () => assertSupportedMacInstallLocation(application),
    prepareDesktopStartupConnection: () => startupConnection.prepareDesktopStartupConnection(),
    loadDesktopCredential: () => credentials.loadDesktopCredential(),
    runOnboarding: () => onboarding.runOnboarding(),
    waitForAbandonedSave: () => onboarding.flows.waitForAbandonedSave(),
    startBrowserServer: () => browserServer.start(),
    startModelProxy: () => accounts.desktopAccount().proxy.start(),
    loadDesktopRendererIntoCurrentWindow: () => documents.loadDesktopRendererIntoCurrentWindow(),
    gatewayRestarted: () => opening.gatewayRestarted(),
    openInBackground: () => opening.openInBackground(),
  });
  const protocol = new RendererProtocol({ ...locations, gateway });

  // What changes the profile, in a pause of the gateway.
  const openOrResumeDesktopApp = () => opening.openOrResumeDesktopApp();
  const restoreMainWindowToBootPage = () => documents.restoreMainWindowToBootPage();
  const profileRoom = {
    ...ground,
    boot,
    credentials,
    onboarding,
    recovery,
    runner,
    secrets,
    telemetry,
    restoreMainWindowToBootPage,
    gateway: settingsGatewayOf(gateway),
  };
  const transaction = new SettingsTransaction(profileRoom);
  const settings = new SettingsSave({ ...profileRoom, transaction });
  const startupConnection = new StartupConnection({
    ...profileRoom,
    transaction,
    loadPendingMigrationProviderSetup: async () => null,
    syncDesktopConsentMirror: () => telemetry.syncDesktopConsentMirror(),
  });
  const maintenanceRoom = {
    ...ground,
    runner,
    openOrResumeDesktopApp,
    restoreMainWindowToBootPage,
    state: recovery,
    clearBootError: () => boot.clearError(),
  };
  const profileGate = new StartupProfileGate({
    ...maintenanceRoom,
    inspectDesktopStartupMetadata,
    hasLiveGatewayChild: () => gateway.stop.liveLifecycleOwnedGatewayProcesses().length > 0,
    recoverVerifiedOrphanGatewayBeforeSpawn: (profile) =>
      gateway.orphans.recoverVerifiedOrphanGatewayBeforeSpawn(profile),
    stopOwnedGateway: async () => {
      const isOwned = gateway.children.current && gateway.connection.gatewayState.owned;
      if (isOwned) await gateway.stop.stopOwnedGatewayAndWait();
    },
  });
  const recoveryOperations = new RecoveryOperations({
    ...maintenanceRoom,
    platform,
    currentMainWindow: () => windows.currentMainWindow(),
    pauseGateway: (reason) => gateway.return.pause(reason),
  });

  // How the application shows itself, hides and leaves.
  const shell = { ...ground, ...locations, platform, windows, documents, telemetry, gateway, boot };
  const tray: WindowsTray = new WindowsTray({
    ...shell,
    quit: () => quit,
    preferences: () => preferences,
    revealDesktopApp: () => activation.revealDesktopApp(),
  });
  leaving.join({ id: "tray", leave: () => tray.destroyWindowsTray() });
  const preferences = new DesktopPreferencesStore({
    application,
    environment,
    log,
    hasWindowsTray: () => tray.exists,
  });
  const mainWindowClose = new MainWindowClose({ ...shell, tray, preferences, quit: () => quit });
  const sessionEnd = new WindowsSessionEnd({ ...shell, tray, quit: () => quit });
  const dialog = new DesktopQuitDialog({
    ...ground,
    windows: platform.windows,
    bridge: platform.bridge,
    theme: platform.theme,
    platform: application.platform,
    palette: () => nativeTheme.desktopQuitDialogPalette,
  });
  const quit: DesktopQuit = new DesktopQuit({
    ...shell,
    surfaces,
    updates,
    dialog,
    mainWindowClose,
    preferences,
    recovery,
    sessionEnd,
    tray,
    application,
    dialogs: platform.dialogs,
  });

  // How it comes up.
  const mainWindow = new MainWindow({
    ...shell,
    accounts,
    previewLeases,
    surfaces,
    mainWindowClose,
    sessionEnd,
    guardBrowserReload,
    homeDir: homedir(),
  });
  const openingRoom = {
    ...shell,
    children: gateway.children,
    connection: gateway.connection,
    gateway: openingGatewayOf(gateway),
    forgetSecretStorageChoice: () => secrets.invalidateSecretStorageBackendCache(),
    openOrResumeDesktopApp,
  };
  const opening = new OpenFlow({
    ...openingRoom,
    onboarding,
    createMainWindow: () => mainWindow.createMainWindow(),
    inspectActiveProfileBeforeStartup: () => profileGate.inspectActiveProfileBeforeStartup(),
  });
  const resume = new BootResume(openingRoom);
  const activation = new Activation({ ...shell, application, openOrResumeDesktopApp });
  const deepLinks = new DeepLinks({
    ...shell,
    application,
    activateMainWindow: (source) => activation.activateMainWindow(source),
  });
  const menu = new ApplicationMenu({
    ...shell,
    updates,
    reloadDesktopWindow: (bypassCache) => mainWindow.reloadDesktopWindow(bypassCache),
    downloadDiagnostics: () => downloadDiagnostics(shell),
  });

  const checks = new SenderChecks({
    ...locations,
    platform: application.platform,
    gateway: gateway.connection.gatewayState,
    currentMainWindow: () => windows.currentMainWindow(),
    currentOnboardingWindow: () => onboarding.flows.active?.window ?? null,
    windowsInstallerActionsSupported: () => updates.windowsInstallerActionsSupported,
  });
  registerOperations(
    platform.bridge,
    (caller, sender) => checks.isTrusted(caller, sender),
    bridgeHandlers({
      ...shell,
      accounts,
      browserServer,
      onboarding,
      recovery,
      recoveryOperations,
      surfaces,
      updates,
      deepLinks,
      nativeTheme,
      preferences,
      resume,
      runtimes,
      settings,
      connection: gateway.connection,
      retryStartup: () => retryStartup(openingRoom),
    }),
  );

  runInstance({
    ...shell,
    activation,
    deepLinks,
    menu,
    process,
    protocol,
    quit,
    secrets,
    tray,
    updates,
    openOrResumeDesktopApp,
  });
}
