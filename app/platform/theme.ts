import type { Bounds } from "./events.ts";

export interface Theme {
  /** Pages and native dialogs follow. */
  setTheme(source: "light" | "dark" | "system"): void;
  /** Right in the statement after `setTheme`. */
  readonly isDark: boolean;
  /** Of the display that holds most of the given bounds. */
  workAreaFor(bounds: Bounds): Bounds;
}
