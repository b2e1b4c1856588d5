import type { Bounds } from "./events.ts";

export interface Theme {
  /** Pages and native dialogs follow. */
  setTheme(source: "light" | "dark" | "system"): void;
  /** Right already in the statement after `setTheme`. */
  readonly isDark: boolean;
  /** The work area of the display that holds most of the given bounds. */
  workAreaFor(bounds: Bounds): Bounds;
}
