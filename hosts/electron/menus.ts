import { Menu, type MenuItemConstructorOptions, Tray } from "electron";
import { Signal } from "../../app/core/signal.ts";
import type { MenuCommand, MenuEntry, Menus } from "../../app/platform/menus.ts";
import type { Tray as AppTray, Trays } from "../../app/platform/tray.ts";
import { ElectronFrame } from "./frames.ts";
import { nativeWindow } from "./windows.ts";

const ROLES: Record<MenuCommand, MenuItemConstructorOptions["role"]> = {
  about: "about",
  quit: "quit",
  undo: "undo",
  redo: "redo",
  cut: "cut",
  copy: "copy",
  paste: "paste",
  pasteAndMatchStyle: "pasteAndMatchStyle",
  delete: "delete",
  selectAll: "selectAll",
  toggleDevTools: "toggleDevTools",
  resetZoom: "resetZoom",
  zoomIn: "zoomIn",
  zoomOut: "zoomOut",
  minimize: "minimize",
  zoomWindow: "zoom",
  front: "front",
};

function menuOf(entries: readonly MenuEntry[]): Menu {
  return Menu.buildFromTemplate(entries.map(itemOf));
}

function itemOf(entry: MenuEntry): MenuItemConstructorOptions {
  switch (entry.kind) {
    case "separator":
      return { type: "separator" };
    case "submenu":
      return { label: entry.label, submenu: entry.entries.map(itemOf) };
    case "command":
      return { role: ROLES[entry.command], enabled: entry.enabled ?? true };
    case "action":
      return {
        label: entry.label,
        accelerator: entry.shortcut,
        enabled: entry.enabled ?? true,
        click: () => entry.run(),
      };
  }
}

export const electronMenus: Menus = {
  setApplicationMenu: (entries) => Menu.setApplicationMenu(entries && menuOf(entries)),
  popUpMenu(entries, window, frame) {
    const native = nativeWindow(window);
    // Without one, the menu would come up in whatever window has the focus.
    if (!native) return;
    menuOf(entries).popup({
      window: native,
      frame: frame instanceof ElectronFrame ? frame.native : undefined,
    });
  },
};

class ElectronTray implements AppTray {
  readonly clicked = new Signal<void>();
  readonly #native: Tray;

  constructor(icon: string) {
    this.#native = new Tray(icon);
    this.#native.on("click", () => this.clicked.raise());
    this.#native.on("balloon-click", () => this.clicked.raise());
  }

  setTooltip(text: string): void {
    this.#native.setToolTip(text);
  }

  setMenu(entries: readonly MenuEntry[]): void {
    this.#native.setContextMenu(menuOf(entries));
  }

  showBalloon(title: string, text: string): void {
    this.#native.displayBalloon({
      title,
      content: text,
      iconType: "info",
      noSound: true,
      respectQuietTime: true,
    });
  }

  destroy(): void {
    this.#native.destroy();
  }
}

export const electronTrays: Trays = { createTray: (icon) => new ElectronTray(icon) };
