import type { Happening } from "./events.ts";
import type { MenuEntry } from "./menus.ts";

export interface Trays {
  /** Windows only. May throw; the application then runs without one. */
  createTray(icon: string): Tray;
}

export interface Tray {
  setTooltip(text: string): void;
  setMenu(entries: readonly MenuEntry[]): void;
  /** Information icon, no sound, respects the user's quiet hours. May throw. */
  showBalloon(title: string, text: string): void;
  destroy(): void;
  /** The icon or its balloon. */
  readonly clicked: Happening<void>;
}
