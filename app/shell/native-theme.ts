import type { Theme } from "../platform/theme.ts";
import type { DesktopWindows } from "./desktop-windows.ts";
import {
  type DesktopQuitDialogPalette,
  normalizeDesktopQuitDialogPalette,
} from "./quit/quit-dialog-document.ts";

export type DesktopThemeSource = "light" | "dark" | "system";

export interface NativeThemeDeps {
  readonly theme: Theme;
  readonly windows: DesktopWindows;
}

/** Follows the theme that the Control UI chooses, and keeps its colours for the quit dialog. */
export class NativeTheme {
  readonly #deps: NativeThemeDeps;
  /** Kept here so that nobody has to ask a page for colours while the application quits. */
  desktopQuitDialogPalette: DesktopQuitDialogPalette = normalizeDesktopQuitDialogPalette(null);

  constructor(deps: NativeThemeDeps) {
    this.#deps = deps;
  }

  /** Answers the bridge operation of the same name. */
  setNativeTheme(payload: unknown): {
    readonly source: DesktopThemeSource;
    readonly shouldUseDarkColors: boolean;
  } {
    const record = typeof payload === "object" && payload !== null ? payload : {};
    const source = normalizeDesktopNativeThemeSource(payload);
    return this.applyDesktopNativeTheme(source, "palette" in record ? record.palette : null);
  }

  applyDesktopNativeTheme(source: DesktopThemeSource, palette: unknown) {
    const { theme, windows } = this.#deps;
    // With the system's theme the dialog takes the system's colours at the moment it is shown.
    this.desktopQuitDialogPalette = normalizeDesktopQuitDialogPalette(source === "system" ? null : palette);
    theme.setTheme(source);
    const background = windows.desktopWindowBackgroundColor();
    windows.currentMainWindow()?.setBackground(background);
    windows.currentOnboardingWindow()?.setBackground(background);
    return { source, shouldUseDarkColors: theme.isDark };
  }
}

function normalizeDesktopNativeThemeSource(payload: unknown): DesktopThemeSource {
  const source =
    typeof payload === "object" && payload !== null && "source" in payload ? payload.source : payload;
  return source === "light" || source === "dark" ? source : "system";
}
