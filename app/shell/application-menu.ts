/*
 * Turns the state of updates, exit and windows into a plain description of the macOS menu and
 * hands it to the platform layer. Each build starts in createApplicationMenu; #entries lays out
 * the submenus and leaves the application and view ones to methods of their own, because their
 * content depends on state. Labels and enabled flags are worked out during the build, so a menu
 * that is already set keeps its old values until createApplicationMenu runs again.
 */
import type { ExitState } from "../core/exit-state.ts";
import type { MessageKey } from "../core/messages/en.ts";
import type { MenuCommand, MenuEntry } from "../platform/menus.ts";
import type { Platform } from "../platform/platform.ts";
import type { DesktopWindows } from "./desktop-windows.ts";

export interface ApplicationMenuDeps {
  readonly platform: Pick<Platform, "application" | "menus">;
  readonly exit: ExitState;
  readonly windows: DesktopWindows;
  /**
   * The builders take this function out of the deps object and call it on its own, so an
   * implementation must not rely on `this`.
   */
  text(key: MessageKey): string;
  readonly updates: {
    readonly desktopUpdateMenuEnabled: boolean;
    readonly downloadedUpdateVersion: string | null;
    applyDownloadedUpdate(): unknown;
    checkForUpdates(isManual: boolean): unknown;
  };
  reloadDesktopWindow(bypassCache: boolean): void;
  downloadDiagnostics(): unknown;
}

const SEPARATOR: MenuEntry = { kind: "separator" };
const command = (name: MenuCommand): MenuEntry => ({ kind: "command", command: name });

/** The menu at the top of the screen on macOS. Windows and Linux have none. */
export class ApplicationMenu {
  readonly #deps: ApplicationMenuDeps;

  constructor(deps: ApplicationMenuDeps) {
    this.#deps = deps;
  }

  /** Builds the menu again from what holds now; called after everything that changes an entry. */
  createApplicationMenu(): void {
    const { application, menus } = this.#deps.platform;
    menus.setApplicationMenu(application.platform === "darwin" ? this.#entries() : null);
  }

  #entries(): MenuEntry[] {
    const { text } = this.#deps;
    return [
      { kind: "submenu", label: "Pellowmarsh", entries: this.#applicationEntries() },
      {
        kind: "submenu",
        label: text("menu.edit"),
        entries: [
          ...[command("undo"), command("redo"), SEPARATOR],
          ...[command("cut"), command("copy"), command("paste"), command("pasteAndMatchStyle")],
          ...[command("delete"), SEPARATOR, command("selectAll")],
        ],
      },
      { kind: "submenu", label: text("menu.view"), entries: this.#viewEntries() },
      {
        kind: "submenu",
        label: text("menu.window"),
        entries: [command("minimize"), command("zoomWindow"), command("front")],
      },
    ];
  }

  #applicationEntries(): MenuEntry[] {
    const { exit, text, updates } = this.#deps;
    const entries: MenuEntry[] = [command("about")];
    // The separators belong to the groups they set off, so no two of them meet. With updates
    // disabled the list has 5 entries; enabled without a downloaded version it has 7, and with one
    // it has 9, the relaunch entry standing before the check.
    if (updates.desktopUpdateMenuEnabled) {
      entries.push(SEPARATOR);
      if (updates.downloadedUpdateVersion !== null) {
        entries.push(
          {
            kind: "action",
            label: text("menu.relaunchToUpdate"),
            enabled: !exit.updateApplying,
            run: () => void updates.applyDownloadedUpdate(),
          },
          SEPARATOR,
        );
      }
      entries.push({
        kind: "action",
        label: text("menu.checkForUpdates"),
        // True marks the check as one that the user asked for.
        run: () => void updates.checkForUpdates(true),
      });
    }
    entries.push(
      SEPARATOR,
      {
        kind: "action",
        label: text("menu.downloadDiagnostics"),
        run: () => void this.#deps.downloadDiagnostics(),
      },
      SEPARATOR,
      command("quit"),
    );
    return entries;
  }

  #viewEntries(): MenuEntry[] {
    const { text, windows } = this.#deps;
    // Read once for each build and shared by both reload entries: they are disabled while an
    // onboarding window exists. The developer tools and zoom commands do not depend on it.
    const enabled = windows.currentOnboardingWindow() === null;
    const reload = (label: MessageKey, shortcut: string, bypassCache: boolean): MenuEntry => ({
      kind: "action",
      label: text(label),
      shortcut,
      enabled,
      run: () => this.#deps.reloadDesktopWindow(bypassCache),
    });
    return [
      reload("menu.reload", "Command+R", false),
      reload("menu.forceReload", "Command+Shift+R", true),
      ...[command("toggleDevTools"), SEPARATOR],
      ...[command("resetZoom"), command("zoomIn"), command("zoomOut")],
    ];
  }
}
