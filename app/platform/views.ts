import type { Bounds } from "./events.ts";
import type { Page, PageOffer, PageOptions } from "./pages.ts";

export interface ViewOptions extends PageOptions {
  /** The page that the engine has made for a popup. The view takes it over. */
  readonly offer?: PageOffer;
}

export interface Views {
  /** The view is hidden and in no window, and its page exists. */
  createView(options: ViewOptions): View;
}

/** A page embedded in a window, drawn at its bounds, which count from the window's content. It outlives the window. */
export interface View {
  readonly id: number;
  readonly isDestroyed: boolean;
  readonly page: Page;
  /** Can be set before the view is in a window. A page that asks for the whole screen never resizes the window. */
  bounds: Bounds;
  /** Can be set before the view is in a window. */
  isVisible: boolean;
  /** Clips the view itself. */
  setCornerRadius(radius: number): void;
}
