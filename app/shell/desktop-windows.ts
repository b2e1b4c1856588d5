import { type BridgeNews, events } from "../bridge/operations.ts";
import type { Audience } from "../bridge/row.ts";
import { placeOverParent } from "../core/place-over-parent.ts";
import type { Bounds, Plain } from "../platform/events.ts";
import type { Theme } from "../platform/theme.ts";
import type { AppWindow, Windows } from "../platform/windows.ts";

const DESKTOP_DARK_BACKGROUND_COLOR = "#18181A";
const DESKTOP_LIGHT_BACKGROUND_COLOR = "#FFFFFF";
/** On Windows, a maximised window reaches 8 pixels over to the next display. */
const LEAST_SHARED_PX = 32;

export interface DesktopWindowsDeps {
  readonly theme: Theme;
  readonly windows: Pick<Windows, "allWindows">;
  /** The window that onboarding has opened; null when there is none. */
  onboardingWindow(): AppWindow | null;
}

/** The application's two windows: every room looks them up here each time, and keeps none. */
export class DesktopWindows {
  readonly #deps: DesktopWindowsDeps;
  /** Set when the main window is created, and cleared when it has closed. */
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
    return this.#bringUp(this.currentOnboardingWindow());
  }

  /** The onboarding window comes first while it is open. Answers whether there was a window. */
  focusMainWindow(): boolean {
    return this.focusOnboardingWindow() || this.#bringUp(this.currentMainWindow());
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

  /** Whether the user sees the application, and has its window or a question over it in front of them. */
  hasComeUp(): boolean {
    const window = this.currentOnboardingWindow() ?? this.currentMainWindow();
    return isOnScreen(window) && this.#deps.windows.allWindows.some(({ isFocused }) => isFocused);
  }

  /** Whether the user has one of the windows in front of them. */
  desktopReliabilityIsForeground(): boolean {
    return [this.currentMainWindow(), this.currentOnboardingWindow()].some(
      (window) => isOnScreen(window) && window?.isFocused === true,
    );
  }

  desktopWindowBackgroundColor(): string {
    return this.#deps.theme.isDark ? DESKTOP_DARK_BACKGROUND_COLOR : DESKTOP_LIGHT_BACKGROUND_COLOR;
  }

  #bringUp(window: AppWindow | null): boolean {
    if (!window) return false;
    if (window.isMinimized) window.restore();
    const { bounds } = window;
    const workArea = this.#deps.theme.workAreaFor(bounds);
    // The window's display may be gone, and may have been larger.
    if (!isWithinReach(bounds, workArea)) {
      const width = Math.min(bounds.width, workArea.width);
      const height = Math.min(bounds.height, workArea.height);
      window.bounds = placeOverParent(bounds, { width, height }, workArea);
    }
    window.show();
    window.focus();
    return true;
  }
}

function alive(window: AppWindow | null): AppWindow | null {
  return window && !window.isDestroyed ? window : null;
}

function isOnScreen(window: AppWindow | null): boolean {
  return window?.isVisible === true && !window.isMinimized;
}

/** Whether enough of the window lies in the area for the user to see and drag it. */
function isWithinReach(window: Bounds, area: Bounds): boolean {
  const shared = (start: number, length: number, areaStart: number, areaLength: number) =>
    Math.min(start + length, areaStart + areaLength) - Math.max(start, areaStart);
  return (
    shared(window.x, window.width, area.x, area.width) >= LEAST_SHARED_PX &&
    shared(window.y, window.height, area.y, area.height) >= LEAST_SHARED_PX
  );
}
