/*
 * Builds the one table that maps each bridge operation to the function that answers it. Groups
 * that bring their own handlers are spread in first; the remaining operations are short functions
 * that pass the call to the object in charge. Those functions read state when they are called, so
 * the table is built once and still answers with current values.
 */
import type { DesktopAccounts } from "../account/account.ts";
import type { Handlers } from "../bridge/register.ts";
import type { DesktopBrowserServer } from "../browser/browser-server.ts";
import type { BootActionResult } from "../core/boot-state.ts";
import type { BootStatus } from "../core/boot-status.ts";
import type { DesktopPreferencesStore } from "../core/desktop-preferences-store.ts";
import type { DesktopLocale } from "../core/locale.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import { fileHandlers } from "../files/file-actions.ts";
import { getCliInvocation } from "../gateway/cli-invocation.ts";
import type { GatewayConnection } from "../gateway/gateway-connection.ts";
import { maintenanceHandlers } from "../maintenance/maintenance-handlers.ts";
import type { RecoveryOperations } from "../maintenance/recovery-operations.ts";
import type { DesktopRecoveryState } from "../maintenance/recovery-state.ts";
import type { Onboarding } from "../onboarding/onboarding.ts";
import type { Platform } from "../platform/platform.ts";
import type { GatewayRuntimes } from "../profile/gateway-runtime.ts";
import type { SettingsSave } from "../profile/settings-save.ts";
import type { DesktopUpdates } from "../update/updates.ts";
import type { NativeWorkbenchSurfaceManager } from "../workbench/workbench.ts";
import type { BootResume } from "./boot-resume.ts";
import type { DeepLinks } from "./deep-links.ts";
import { openMacKeychainAccess } from "./mac-install.ts";
import type { NativeTheme } from "./native-theme.ts";

export interface BridgeRooms {
  readonly platform: Pick<Platform, "application" | "fileManager">;
  readonly accounts: DesktopAccounts;
  readonly updates: DesktopUpdates;
  readonly surfaces: NativeWorkbenchSurfaceManager;
  readonly browserServer: DesktopBrowserServer;
  readonly onboarding: Onboarding;
  readonly recovery: DesktopRecoveryState;
  readonly recoveryOperations: RecoveryOperations;
  readonly locale: DesktopLocale;
  readonly deepLinks: DeepLinks;
  readonly nativeTheme: NativeTheme;
  readonly connection: GatewayConnection;
  readonly profiles: DesktopProfiles;
  readonly runtimes: GatewayRuntimes;
  readonly settings: SettingsSave;
  readonly preferences: DesktopPreferencesStore;
  readonly boot: BootStatus;
  readonly resume: BootResume;
  /**
   * Takes no arguments: whoever builds the rooms has already bound what the retry needs.
   */
  retryStartup(): Promise<BootActionResult>;
}

/** Who answers which operation of the bridge. */
export function bridgeHandlers(rooms: BridgeRooms): Handlers {
  const { boot, connection, deepLinks, locale, platform, preferences, profiles, recovery, settings } = rooms;
  const { application, fileManager } = platform;
  // Where two entries share a name, the later one silently wins, so an operation written out below
  // replaces a spread one. Spreading copies the handlers as they are now; a group that swaps its
  // handlers object later is not noticed.
  return {
    ...rooms.accounts.handlers,
    ...rooms.updates.handlers,
    ...rooms.surfaces.handlers,
    ...rooms.browserServer.handlers,
    ...rooms.onboarding.handlers,
    ...fileHandlers(),
    ...maintenanceHandlers(recovery, rooms.recoveryOperations),

    getOsLocale: () => locale.current,
    getPendingSessionDeepLink: () => deepLinks.getPendingSessionDeepLink(),
    setNativeTheme: (_call, payload) => rooms.nativeTheme.setNativeTheme(payload),

    getGatewayStatus: () => connection.getGatewayStatus(),
    getGatewayConnection: () => connection.getGatewayConnection(),
    revealGatewayLog: () => connection.revealGatewayLog(),
    // Inside the arrow function this name means the imported function, not the property being
    // defined, so the handler does not call itself.
    getCliInvocation: () =>
      getCliInvocation({
        platform: application.platform,
        profiles,
        // Wrapped so that the method keeps its `this`, and so that the runtime is resolved only if
        // and when getCliInvocation asks for it.
        resolveGatewayRuntime: () => rooms.runtimes.resolveGatewayRuntime(),
      }),

    getDesktopSettings: () => settings.loadDesktopSettings(),
    saveDesktopSettings: (_call, payload) => settings.saveDesktopSettings(payload),
    getDesktopPreferences: () => preferences.snapshot(),
    saveDesktopPreferences: (_call, payload) => preferences.save(payload),

    // All parts are read in one turn without an await, so they describe the same moment. The
    // gateway state is copied one level deep, so later changes to its fields do not show in an
    // answer already given.
    getBootState: () => ({
      status: boot.status,
      error: boot.error,
      gateway: { ...connection.gatewayState },
      recovery: recovery.snapshot(),
    }),
    openKeychainAccess: () => openMacKeychainAccess(application.platform, fileManager),
    // Goes through the method that shares a run. Calling resumeBootStartup directly would let two
    // requests run side by side.
    resumeStartup: () => rooms.resume.resumeStartup(),
    retryStartup: () => rooms.retryStartup(),
    // Answers as soon as quit() returns, without waiting for the application to end.
    quitApp: () => {
      application.quit();
      return { ok: true };
    },
  };
}
