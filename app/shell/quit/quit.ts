/*
 * Builds the objects that hide and end the application, and wires them to each other. They need
 * one another in a circle, so those built early get functions that look up the later ones when
 * called. The result also carries the bridge handlers through which a page reads and saves
 * preferences, quits or restarts.
 */
import type { Handlers } from "../../bridge/register.ts";
import { DesktopPreferencesStore } from "../../core/desktop-preferences-store.ts";
import type { Ground } from "../../core/ground.ts";
import type { GatewaySupervision } from "../../gateway/gateway-supervision.ts";
import type { Platform } from "../../platform/platform.ts";
import type { Display } from "../display.ts";
import type { ShellTelemetry } from "../shell-telemetry.ts";
import { DesktopQuit } from "./desktop-quit.ts";
import { MainWindowClose } from "./main-window-close.ts";
import type { DesktopQuitDeps } from "./quit-deps.ts";
import { DesktopQuitDialog } from "./quit-dialog.ts";
import { WindowsSessionEnd } from "./windows-session-end.ts";
import { WindowsTray } from "./windows-tray.ts";

export interface QuitRooms
  extends Omit<Display, "handlers">,
    Pick<DesktopQuitDeps, "isUnattended" | "surfaces" | "updates" | "recovery"> {
  readonly appIconPath: string;
  readonly gateway: GatewaySupervision;
  readonly telemetry: Pick<ShellTelemetry, "finishSession">;
  revealDesktopApp(): void;
}

/**
 * How the application hides and leaves: closing its window, the tray, the end of the system's session, the quit. It keeps the
 * preferences too, as the tray decides whether the user can choose to run in the background.
 */
export function createQuit(ground: Ground, platform: Platform, rooms: QuitRooms) {
  // On a shared name, the rooms win over the ground.
  const room = { ...ground, ...rooms, platform };
  const tray: WindowsTray = new WindowsTray({
    ...room,
    // Both functions name constants that are declared further down. Calling either before its
    // constant is set would throw, so the tray's constructor must only store them.
    quit: () => quit,
    preferences: () => preferences,
    revealDesktopApp: () => rooms.revealDesktopApp(),
  });
  ground.leaving.join({ id: "tray", leave: () => tray.destroyWindowsTray() });
  // Asked anew at each call, as the icon can come and go after the store is built.
  const preferences = new DesktopPreferencesStore({ ...ground, hasWindowsTray: () => tray.exists });
  const mainWindowClose = new MainWindowClose({ ...room, tray, preferences, quit: () => quit });
  const sessionEnd = new WindowsSessionEnd({ ...room, tray, quit: () => quit });
  const dialog = new DesktopQuitDialog({
    ...ground,
    ...platform,
    platform: ground.application.platform,
    // Read when a question opens, so it has the colours of that moment.
    palette: () => rooms.nativeTheme.desktopQuitDialogPalette,
  });
  const quit: DesktopQuit = new DesktopQuit({
    ...room,
    dialog,
    dialogs: platform.dialogs,
    mainWindowClose,
    preferences,
    sessionEnd,
    tray,
  });
  const handlers = {
    getDesktopPreferences: () => preferences.snapshot(),
    saveDesktopPreferences: (_call, payload) => preferences.save(payload),
    quitApp: () => {
      // The ok means that the quit was requested, not that it happens: it can still be held for
      // the user's consent.
      platform.application.quit();
      return { ok: true };
    },
    restartApp: () => {
      quit.restart();
      return { ok: true };
    },
  } satisfies Partial<Handlers>;
  return { tray, mainWindowClose, sessionEnd, quit, handlers };
}
