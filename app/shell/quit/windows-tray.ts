/*
 * Keeps at most one notification-area icon, whose menu opens or quits the application and shows
 * how far its exit has come. Creating the icon also builds the menu, which is a snapshot of the
 * exit phase and has to be rebuilt when that changes. The background notice needs the icon, and is
 * recorded in the preferences once shown.
 */
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopPreferencesStore } from "../../core/desktop-preferences-store.ts";
import { canRevealDesktopApp } from "../../core/desktop-window-lifecycle.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { MessageKey } from "../../core/messages/en.ts";
import type { Platform } from "../../platform/platform.ts";
import type { Tray } from "../../platform/tray.ts";

export interface WindowsTrayDeps {
  readonly platform: Pick<Platform, "application" | "trays">;
  readonly exit: ExitState;
  readonly log: DesktopLog;
  readonly appIconPath: string;
  text(key: MessageKey): string;
  /** Tells how far the application has come in leaving. */
  quit(): { readonly appExitStatusKey: MessageKey };
  preferences(): Pick<DesktopPreferencesStore, "record" | "markBackgroundCloseNoticeShown">;
  revealDesktopApp(): void;
}

/** The notification-area icon, with which the application goes on running without a window. Windows only. */
export class WindowsTray {
  readonly #deps: WindowsTrayDeps;
  #tray: Tray | null = null;

  constructor(deps: WindowsTrayDeps) {
    this.#deps = deps;
  }

  get exists(): boolean {
    return this.#tray !== null;
  }

  /** Answers whether there is an icon. Without one, closing the main window quits. */
  createWindowsTray(): boolean {
    const { platform, log, appIconPath } = this.#deps;
    if (platform.application.platform !== "win32") return false;
    // A second call keeps the existing icon and its listener.
    if (this.#tray) return true;
    try {
      // Stored before the remaining steps, so that the catch below can destroy a half-prepared
      // icon when one of them throws.
      this.#tray = platform.trays.createTray(appIconPath);
      this.#tray.setTooltip("Pellowmarsh");
      this.#tray.clicked.listen(() => this.#deps.revealDesktopApp());
      this.rebuildWindowsTrayMenu();
    } catch (error) {
      // Clears the field too, so exists turns false and a later call can try again.
      this.destroyWindowsTray();
      log("windows_tray_failed", { error: (error as Error).message });
      return false;
    }
    log("windows_tray_ready");
    return true;
  }

  /**
   * Sets tooltip and menu from the current exit status, and changes nothing while there is no
   * icon. Quit can be chosen only in the phases "running" and "failed"; in "deferred", for
   * example, it is greyed out while the status line still tells what is going on.
   */
  rebuildWindowsTrayMenu(): void {
    const { exit, text, platform } = this.#deps;
    const status = text(this.#deps.quit().appExitStatusKey);
    this.#tray?.setTooltip(status);
    this.#tray?.setMenu([
      {
        kind: "action",
        label: text("tray.open"),
        enabled: canRevealDesktopApp(exit.phase),
        run: () => this.#deps.revealDesktopApp(),
      },
      { kind: "action", label: status, enabled: false, run: () => {} },
      { kind: "separator" },
      {
        kind: "action",
        label: text("tray.quit"),
        enabled: exit.phase === "running" || exit.phase === "failed",
        run: () => platform.application.quit(),
      },
    ]);
  }

  /**
   * May be called repeatedly, or without an icon: the field is null after the first call.
   */
  destroyWindowsTray(): void {
    this.#tray?.destroy();
    this.#tray = null;
  }

  /** Tells once that the application goes on without its window. */
  showWindowsBackgroundCloseNotice(): void {
    const preferences = this.#deps.preferences();
    // Without an icon there is nothing to show the balloon, and the notice stays unrecorded for a
    // later close.
    if (!this.#tray || preferences.record.value.background_close_notice_shown) return;
    const { text, log } = this.#deps;
    try {
      this.#tray.showBalloon(text("tray.backgroundTitle"), text("tray.backgroundDetail"));
    } catch (error) {
      log("windows_tray_notice_failed", { error: (error as Error).message });
      return;
    }
    // Reached only when the balloon call didn't throw. After a failure the notice is therefore
    // tried again next time.
    preferences.markBackgroundCloseNoticeShown();
  }
}
