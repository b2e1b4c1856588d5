import type { Bounds, Happening, Refusable, Size } from "./events.ts";
import type { Page, PageOptions } from "./pages.ts";
import type { View } from "./views.ts";

export interface WindowOptions {
  /** The outer size, or that of the content when `sizesContent` is set. */
  readonly size: Size;
  readonly sizesContent?: boolean;
  readonly minimumSize?: Size;
  /** Until the page has a title: from then on the window has the same. */
  readonly title?: string;
  /** An .ico on Windows, .icns on macOS and .png on Linux. */
  readonly icon?: string;
  readonly background?: string;
  readonly parent?: AppWindow;
  /** Only with a parent, which takes no input while this window is open; on Wayland it still may. */
  readonly modal?: boolean;
  /** No frame, transparent, with shadow, not in the task bar, always on top. */
  readonly card?: boolean;
  /** The user can neither resize, minimise nor maximise it. */
  readonly fixedSize?: boolean;
  readonly page: PageOptions;
}

/** A window may leave the full screen by the system's own button too. */
export type WindowChange =
  "shown" | "hidden" | "focused" | "blurred" | "minimized" | "restored" | "resized" | "left-full-screen";

export interface Windows {
  /** The window starts hidden. Nothing is loaded yet, but its page exists. May throw. */
  createWindow(options: WindowOptions): AppWindow;
  readonly allWindows: readonly AppWindow[];
}

/** A window and its page. Once destroyed it keeps its id, reads empty, and ignores commands. */
export interface AppWindow {
  readonly id: number;
  readonly isDestroyed: boolean;
  readonly page: Page;

  readonly isVisible: boolean;
  readonly isMinimized: boolean;
  readonly isFocused: boolean;
  bounds: Bounds;
  /** On macOS `show` can change the content size of a modal window; set it again afterwards. */
  contentSize: Size;
  center(): void;

  /** `isVisible` changes at once; `isFocused` may follow a moment later. */
  show(): void;
  hide(): void;
  restore(): void;
  focus(): void;
  setBackground(colour: string): void;

  /** Raises `closing`; unless refused, `closed` follows later. */
  close(): void;
  /** Skips `closing`. */
  destroy(): void;

  /** Once, at the first frame or with the page loaded. May come when the shell has already given the window up. */
  readonly readyToShow: Happening<void>;
  readonly closing: Happening<Refusable>;
  /** Once, however the window ended, also with its parent. */
  readonly closed: Happening<void>;
  readonly changed: Happening<WindowChange>;
  /** Windows asks whether it may sign the user out or shut down. When another program prevents it, no event says so. */
  readonly systemEndAsked: Happening<void>;
  /** Windows signs the user out or shuts down. Only synchronous work is sure to complete. */
  readonly systemEnding: Happening<void>;

  /** The state may follow the call later (macOS). */
  readonly isFullScreen: boolean;
  setFullScreen(on: boolean): void;

  /** The last view is on top. */
  readonly views: readonly View[];
  /** Puts the view on top. */
  addView(view: View): void;
  /** A focused view that is removed loses keyboard and input method. */
  removeView(view: View): void;
}
