import { Menu, type MenuItemConstructorOptions, Tray, webContents } from "electron";
import { Signal } from "../../app/core/signal.ts";
import type { MenuCommand, MenuEntry, Menus } from "../../app/platform/menus.ts";
import type { Tray as AppTray, Trays } from "../../app/platform/tray.ts";
import { isZoom, runZoom, type ZoomCommand } from "../common/zoom.ts";
import { ElectronFrame } from "./frames.ts";
import type { Pages } from "./pages.ts";
import { nativeWindow } from "./windows.ts";

const ROLES: Record<Exclude<MenuCommand, ZoomCommand>, MenuItemConstructorOptions["role"]> = {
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
  minimize: "minimize",
  zoomWindow: "zoom",
  front: "front",
};

/** The engine's own commands don't tell of the new zoom, and the page would have the old one again with its next document. */
const ZOOMS: Record<ZoomCommand, MenuItemConstructorOptions> = {
  resetZoom: { label: "Actual Size", accelerator: "CommandOrControl+0" },
  zoomIn: { label: "Zoom In", accelerator: "CommandOrControl+Plus" },
  zoomOut: { label: "Zoom Out", accelerator: "CommandOrControl+-" },
};

type Run = (command: ZoomCommand) => void;

function menuOf(entries: readonly MenuEntry[], zoom: Run = () => {}): Menu {
  return Menu.buildFromTemplate(entries.map((entry) => itemOf(entry, zoom)));
}

function itemOf(entry: MenuEntry, zoom: Run): MenuItemConstructorOptions {
  switch (entry.kind) {
    case "separator":
      return { type: "separator" };
    case "submenu":
      return { label: entry.label, submenu: entry.entries.map((each) => itemOf(each, zoom)) };
    case "command": {
      const { command, enabled = true } = entry;
      if (!isZoom(command)) return { role: ROLES[command], enabled };
      return { ...ZOOMS[command], enabled, click: () => zoom(command) };
    }
    case "action":
      return {
        label: entry.label,
        accelerator: entry.shortcut,
        enabled: entry.enabled ?? true,
        click: () => entry.run(),
      };
  }
}

export function createElectronMenus(pages: Pick<Pages, "of">): Menus {
  const zoom: Run = (command) => runZoom(command, pages.of(webContents.getFocusedWebContents()));
  return {
    setApplicationMenu: (entries) => Menu.setApplicationMenu(entries && menuOf(entries, zoom)),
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
}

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
