import { type BridgeNews, events } from "../bridge/operations.ts";
import type { Audience } from "../bridge/row.ts";
import type { Plain } from "../platform/events.ts";
import type { Theme } from "../platform/theme.ts";
import type { AppWindow, Windows } from "../platform/windows.ts";

const DESKTOP_DARK_BACKGROUND_COLOR = "#18181A";
const DESKTOP_LIGHT_BACKGROUND_COLOR = "#FFFFFF";

export interface DesktopWindowsDeps {
  readonly theme: Theme;
  readonly windows: Pick<Windows, "allWindows">;
  /** The window that onboarding has opened; null when there is none. */
  onboardingWindow(): AppWindow | null;
}

/** The application's two windows: everybody looks them up here, and none keeps one. */
export class DesktopWindows {
  readonly #deps: DesktopWindowsDeps;
  /** Set by whoever creates the main window, and cleared when that window has closed. */
  mainWindow: AppWindow | null = null;

  constructor(deps: DesktopWindowsDeps) {
    this.#deps = deps;
  }

  currentMainWindow(): AppWindow | null {
    return alive(this.mainWindow);
  }

  currentOnboardingWindow(): AppWindow | null {
    return alive(this.#deps.onboardingWindow());
  }

  focusOnboardingWindow(): boolean {
    return bringUp(this.currentOnboardingWindow());
  }

  /** The onboarding window comes first while it is open. Answers whether there was a window. */
  focusMainWindow(): boolean {
    return this.focusOnboardingWindow() || bringUp(this.currentMainWindow());
  }

  /** Sends to the pages that the event is for, whatever they show. Answers whether there was a window. */
  send(...[event, data]: BridgeNews): boolean {
    const windows = this.#audience(events[event].to).filter((window) => window !== null);
    // Our records are plain data; only their types, being interfaces, do not say so.
    for (const { page } of windows) page.send(event, data as Plain);
    return windows.length > 0;
  }

  #audience(to: Audience): readonly (AppWindow | null)[] {
    switch (to) {
      case "mainWindow":
        return [this.currentMainWindow()];
      case "mainAndOnboardingWindow":
        return [this.currentMainWindow(), this.currentOnboardingWindow()];
      case "everyWindow":
        return this.#deps.windows.allWindows;
    }
  }

  /** Whether the user has one of the windows in front of them. */
  desktopReliabilityIsForeground(): boolean {
    return [this.currentMainWindow(), this.currentOnboardingWindow()].some(isInFront);
  }

  desktopWindowBackgroundColor(): string {
    return this.#deps.theme.isDark ? DESKTOP_DARK_BACKGROUND_COLOR : DESKTOP_LIGHT_BACKGROUND_COLOR;
  }
}

function alive(window: AppWindow | null): AppWindow | null {
  return window && !window.isDestroyed ? window : null;
}

function bringUp(window: AppWindow | null): boolean {
  if (!window) return false;
  if (window.isMinimized) window.restore();
  window.show();
  window.focus();
  return true;
}

export function isInFront(window: AppWindow | null): boolean {
  return window?.isVisible === true && !window.isMinimized && window.isFocused;
}
