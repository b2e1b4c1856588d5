import { Signal } from "../../app/core/signal.ts";
import type { Bounds, Size } from "../../app/platform/events.ts";
import type { AppWindow, WindowOptions, Windows } from "../../app/platform/windows.ts";
import type { Browsers } from "./browsers.ts";
import type { ChromiumPage } from "./page.ts";
import type { PageServices } from "./page-services.ts";
import { centred } from "./place.ts";
import type { ChromiumStorage, ChromiumStorages } from "./storage.ts";
import { ChromiumWindow } from "./window.ts";

export interface WindowsDeps {
  readonly services: PageServices;
  readonly browsers: Browsers;
  readonly storages: ChromiumStorages;
  /** Without a display, no window manager gives and takes the focus, so the host does. */
  readonly headless: boolean;
}

/** On Linux, the window manager puts the title bar above the place that a window has asked for. */
const TITLE_BAR = process.platform === "linux" ? 36 : 0;

/** All windows, and the one that has the user's attention. */
export class ChromiumWindows implements Windows {
  readonly allClosed = new Signal<void>();
  readonly shown = new Signal<void>();
  readonly #deps: WindowsDeps;
  readonly #all: ChromiumWindow[] = [];
  #focused: ChromiumWindow | null = null;

  constructor(deps: WindowsDeps) {
    this.#deps = deps;
  }

  get allWindows(): readonly ChromiumWindow[] {
    return this.#all.filter((window) => !window.isDestroyed);
  }

  get focused(): ChromiumWindow | null {
    return this.#focused;
  }

  get focusedPage(): ChromiumPage | null {
    const window = this.#focused;
    return window && !window.isDestroyed ? (window.focusedView?.page ?? window.page) : null;
  }

  /** In the middle of the parent, or else of the screen. */
  placeFor(size: Size, parent: AppWindow | null | undefined): Bounds {
    const { theme } = this.#deps.services;
    const over = parent && !parent.isDestroyed ? parent.bounds : null;
    const { x, y, width, height } = over ? theme.workAreaFor(over) : theme.workAreas[0];
    const area = { x, y: y + TITLE_BAR, width, height: height - TITLE_BAR };
    return centred(size, over ?? area, area);
  }

  createWindow(options: WindowOptions): ChromiumWindow {
    const { services, browsers, storages } = this.#deps;
    const storage = (options.page.storage ?? storages.mainStorage) as ChromiumStorage;
    const browser = browsers.windows;
    const target = storage
      .contextIn(browser)
      .then((context) => browsers.openWindow(() => window.bounds, context));
    const window: ChromiumWindow = new ChromiumWindow(this, options, { services, browser, target, storage });
    this.#all.push(window);
    return window;
  }

  childrenOf(parent: AppWindow): readonly ChromiumWindow[] {
    return this.allWindows.filter((window) => window.options.parent === parent);
  }

  /** The application has asked for the focus. A window that has it already will not be told so by the browser. */
  focusAsked(window: ChromiumWindow): void {
    setImmediate(() => {
      if (this.#deps.headless || window.hasPageFocus) this.#focus(window);
    });
  }

  /** When the user turns to a window that waits for an answer, they get to see the question. */
  turnedTo(pageId: string): void {
    this.allWindows.find(({ page }) => page.topFrame?.id === pageId)?.above?.focus();
  }

  /** A page has noticed that its window got or lost the focus. */
  pageFocus(window: ChromiumWindow, hasFocus: boolean): void {
    window.hasPageFocus = hasFocus;
    if (this.#deps.headless || !window.isVisible) return;
    if (hasFocus) this.#focus(window);
    else if (this.#focused === window) this.#focus(null);
  }

  /** A window has been hidden or closed: the keyboard goes to the one that was made last. */
  left(window: ChromiumWindow): void {
    if (this.#focused !== window) return;
    this.#focus(null);
    this.allWindows.findLast((other) => other.isVisible)?.focus();
  }

  ended(window: ChromiumWindow): void {
    this.#all.splice(this.#all.indexOf(window), 1);
    this.left(window);
  }

  afterEnd(): void {
    if (this.#all.length === 0) this.allClosed.raise();
  }

  #focus(window: ChromiumWindow | null): void {
    const before = this.#focused;
    if (window === before || (window && !window.isVisible)) return;
    this.#focused = window;
    if (before && !before.isDestroyed) before.changed.raise("blurred");
    window?.changed.raise("focused");
  }
}
