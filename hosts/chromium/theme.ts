import type { Protocol } from "devtools-protocol";
import type { Bounds } from "../../app/platform/events.ts";
import type { Theme } from "../../app/platform/theme.ts";

/** What the browser says about the desktop that it runs on. */
export interface Surroundings {
  readonly isDark: boolean;
  readonly workArea: Bounds;
}

export class ChromiumTheme implements Theme {
  /** Until the browser has told: it starts while the application already works. */
  surroundings: Surroundings = { isDark: false, workArea: { x: 0, y: 0, width: 1600, height: 1000 } };
  readonly #changed: () => void;
  #source: "light" | "dark" | "system" = "system";

  constructor(changed: () => void) {
    this.#changed = changed;
  }

  setTheme(source: "light" | "dark" | "system"): void {
    this.#source = source;
    this.#changed();
  }

  get isDark(): boolean {
    return this.#source === "system" ? this.surroundings.isDark : this.#source === "dark";
  }

  /** The browser tells of one display only. */
  workAreaFor(): Bounds {
    return this.surroundings.workArea;
  }

  /** What every page is told; an empty value leaves the choice to the system. */
  get media(): Protocol.Emulation.SetEmulatedMediaRequest {
    const value = this.#source === "system" ? "" : this.#source;
    return { features: [{ name: "prefers-color-scheme", value }] };
  }
}
