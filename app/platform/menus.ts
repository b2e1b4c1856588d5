import type { Frame } from "./pages.ts";
import type { AppWindow } from "./windows.ts";

/** A standard command, which brings its own label. */
export type MenuCommand =
  | "about"
  | "quit"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "pasteAndMatchStyle"
  | "delete"
  | "selectAll"
  | "toggleDevTools"
  | "resetZoom"
  | "zoomIn"
  | "zoomOut"
  | "minimize"
  | "zoomWindow"
  | "front";

export type MenuEntry =
  | { readonly kind: "separator" }
  | { readonly kind: "submenu"; readonly label: string; readonly entries: readonly MenuEntry[] }
  | {
      readonly kind: "action";
      readonly label: string;
      readonly shortcut?: string;
      readonly enabled?: boolean;
      run(): void;
    }
  | { readonly kind: "command"; readonly command: MenuCommand; readonly enabled?: boolean };

export interface Menus {
  /** Replaces the whole menu; null removes it (Windows, Linux). */
  setApplicationMenu(entries: readonly MenuEntry[] | null): void;
  /** Editing commands go to the page that has the keyboard: focus it first. */
  popUpMenu(entries: readonly MenuEntry[], window: AppWindow, frame: Frame | null): void;
}
