import type { Protocol } from "devtools-protocol";
import type { Bounds } from "../../app/platform/events.ts";
import type { Theme } from "../../app/platform/theme.ts";
import { areaOf } from "./place.ts";

export class ChromiumTheme implements Theme {
  /** What each display leaves to windows, the main one first. A guess until the browser has started and told. */
  workAreas: readonly [Bounds, ...Bounds[]] = [{ x: 0, y: 0, width: 1600, height: 1000 }];
  /** How many pixels of the display are as wide as one of a page, where the last window opened. */
  density = 1;
  readonly #changed: () => void;
  #source: "light" | "dark" | "system" = "system";
  #isSystemDark = false;

  constructor(changed: () => void) {
    this.#changed = changed;
  }

  setTheme(source: "light" | "dark" | "system"): void {
    this.#source = source;
    this.#changed();
  }

  get isDark(): boolean {
    return this.#source === "system" ? this.#isSystemDark : this.#source === "dark";
  }

  /** A page tells what it sees; that is the system's choice unless the application has made one. */
  seen(isDark: boolean): void {
    if (this.#source === "system") this.#isSystemDark = isDark;
  }

  workAreaFor(bounds: Bounds): Bounds {
    return areaOf(bounds, this.workAreas);
  }

  /** What every page is told; an empty value leaves the choice to the system. */
  get media(): Protocol.Emulation.SetEmulatedMediaRequest {
    const value = this.#source === "system" ? "" : this.#source;
    return { features: [{ name: "prefers-color-scheme", value }] };
  }
}
