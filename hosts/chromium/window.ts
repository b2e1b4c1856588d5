import type { Protocol } from "devtools-protocol";
import { Signal } from "../../app/core/signal.ts";
import type { Bounds, Size } from "../../app/platform/events.ts";
import type { View } from "../../app/platform/views.ts";
import type { AppWindow, WindowOptions } from "../../app/platform/windows.ts";
import { refused } from "../common/asking.ts";
import { WindowSignals } from "../common/window-signals.ts";
import { type Background, backgroundOf } from "./background.ts";
import { ChromiumPage, type PageParts, type PagePlace } from "./page.ts";
import { ChromiumView } from "./view.ts";
import type { ChromiumWindows } from "./windows.ts";
import type { FromPage, PopUpChoice } from "./wire.ts";

/**
 * A browser window. The browser cannot hide one: a window that was never shown stands there with its bare background, and a
 * hidden one is minimised. The window's frame doesn't count, so its bounds are those of its content.
 */
export class ChromiumWindow extends WindowSignals implements AppWindow, PagePlace {
  readonly kind = "window";
  readonly id: number;
  readonly page: ChromiumPage;
  readonly options: WindowOptions;

  readonly #windows: ChromiumWindows;
  readonly #views: ChromiumView[] = [];
  /** Null until the window has a place. Without one, it opens in the middle. */
  #bounds: Bounds | null = null;
  /** The application has given the window up; the browser may need a moment to close it. */
  #isEnding = false;
  #isVisible = false;
  #isPutAway = false;
  #isMinimized = false;
  #isFullScreen = false;
  #hasPainted = false;
  /** The view that has the keyboard; else the window's own page has it. */
  focusedView: ChromiumView | null = null;
  /** What the page last said about its focus, also while the window counts as hidden. */
  hasPageFocus = false;
  /** What stands over this window and has to be answered first, the topmost last. */
  readonly #above: Focusable[] = [];
  /** A menu in this window has been closed. */
  readonly popUpChosen = new Signal<PopUpChoice>();
  #leaveParent = () => {};

  constructor(windows: ChromiumWindows, options: WindowOptions, parts: Omit<PageParts, "place" | "options">) {
    super();
    this.id = parts.services.nextId();
    this.#windows = windows;
    this.options = options;
    this.page = new ChromiumPage({ ...parts, place: this, options: options.page });
    // The browser would lead the user back to the empty page with which it opens a window.
    const stop = this.page.navigationCommitted.listen(({ isTopFrame }) => {
      if (!isTopFrame) return;
      stop();
      this.page.clearHistory();
    });
    this.page.target.ready
      .then(() => {
        this.bounds = { ...this.bounds };
      })
      .catch(() => {});
  }

  get isDestroyed(): boolean {
    return this.#isEnding || this.page.isDestroyed;
  }

  /** For the page, which is in this window. */
  get window(): ChromiumWindow {
    return this;
  }

  get isVisible(): boolean {
    return this.#isVisible && !this.isDestroyed;
  }

  get isMinimized(): boolean {
    return this.#isMinimized && !this.isDestroyed;
  }

  get isFocused(): boolean {
    return !this.isDestroyed && this.#windows.focused === this;
  }

  get hasKeyboard(): boolean {
    return this.isFocused && this.focusedView === null;
  }

  get isFullScreen(): boolean {
    return this.#isFullScreen && !this.isDestroyed;
  }

  get views(): readonly View[] {
    return this.isDestroyed ? [] : this.#views;
  }

  get background(): Background | null {
    return this.options.background ? backgroundOf(this.options.background) : null;
  }

  get bounds(): Bounds {
    if (this.isDestroyed) return { x: 0, y: 0, width: 0, height: 0 };
    return this.#bounds ?? this.#windows.placeFor(this.options.size, this.options.parent);
  }

  set bounds(bounds: Bounds) {
    this.#bounds = bounds;
    const { x, y, width, height } = bounds;
    this.#move({ left: x, top: y, width, height });
  }

  get contentSize(): Size {
    const { width, height } = this.bounds;
    return { width, height };
  }

  set contentSize({ width, height }: Size) {
    this.bounds = { ...this.bounds, width, height };
  }

  center(): void {
    this.bounds = this.#windows.placeFor(this.bounds, null);
  }

  show(): void {
    if (this.isDestroyed) return;
    if (!this.#isVisible) {
      this.#isVisible = true;
      if (this.#isPutAway) this.#move({ windowState: "normal" });
      this.#isPutAway = false;
      this.#standOverParent();
      this.changed.raise("shown");
      this.#windows.shown.raise();
    }
    this.focus();
  }

  hide(): void {
    if (!this.isVisible) return;
    this.#isVisible = false;
    this.#isPutAway = true;
    this.#move({ windowState: "minimized" });
    this.#leaveParent();
    this.changed.raise("hidden");
    this.#windows.left(this);
  }

  restore(): void {
    if (this.isMinimized || this.isFullScreen) this.#move({ windowState: "normal" });
  }

  /** This window gets neither input nor the focus until the answer is called. */
  standBehind(other: Focusable): () => void {
    this.#above.push(other);
    this.#setInput();
    return () => {
      const index = this.#above.indexOf(other);
      if (index < 0) return;
      this.#above.splice(index, 1);
      this.#setInput();
    };
  }

  /** What has to be answered before this window. */
  get above(): Focusable | undefined {
    return this.#above.at(-1);
  }

  focus(): void {
    if (!this.isVisible) return;
    this.page.command("Page.bringToFront");
    this.#windows.focusAsked(this);
  }

  setBackground(colour: string): void {
    this.page.command("Emulation.setDefaultBackgroundColorOverride", backgroundOf(colour));
  }

  setFullScreen(on: boolean): void {
    if (this.isDestroyed) return;
    this.#move({ windowState: on ? "fullscreen" : "normal" });
    if (on) this.#isFullScreen = true;
    else this.#leftFullScreen();
  }

  close(): void {
    if (this.agreesToClose()) this.destroy();
  }

  /** Asks the application. */
  agreesToClose(): boolean {
    return !this.isDestroyed && !refused(this.closing, {});
  }

  mayClose(): boolean {
    if (!this.above) return this.agreesToClose();
    this.above.focus();
    return false;
  }

  destroy(): void {
    if (this.isDestroyed) return;
    this.#leaveParent();
    for (const child of this.#windows.childrenOf(this)) child.destroy();
    this.#isEnding = true;
    this.page.close({ askPage: false });
  }

  addView(view: View): void {
    if (this.isDestroyed || !(view instanceof ChromiumView) || view.isDestroyed) return;
    view.leaveWindow();
    this.#views.push(view);
    view.enterWindow(this);
    this.placeViews();
  }

  removeView(view: View): void {
    const index = view instanceof ChromiumView ? this.#views.indexOf(view) : -1;
    const [removed] = index < 0 ? [] : this.#views.splice(index, 1);
    if (this.focusedView === removed) this.focusedView = null;
    removed?.leftWindow();
  }

  placeViews(): void {
    for (const [order, view] of this.#views.entries()) view.place(order);
  }

  paste(command: string): void {
    this.page.command("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });
  }

  /** The browser's windows are never slowed down by their host. */
  staysAwake = true;

  /** A hidden window stays where it is: on a screen it would show itself. */
  whileUp<T>(takePicture: () => Promise<T>): Promise<T> {
    return this.page.target.painted(takePicture);
  }

  giveKeyboard(): void {
    this.focusedView = null;
    this.page.tell({ kind: "focusView", view: null });
  }

  heard(message: FromPage): void {
    if (message.kind === "started") this.#drawAgain();
    else if (message.kind === "painted") this.#painted();
    else if (message.kind === "focus") this.#windows.pageFocus(this, message.hasFocus);
    else if (message.kind === "shape") this.#shapeChanged(message);
    else if (message.kind === "visibility") void this.#readState();
    else if (message.kind === "popUpChoice") this.popUpChosen.raise(message);
    else if ("view" in message) this.#views.find(({ id }) => id === message.view)?.heard(message);
  }

  /** The browser has closed the window, whoever wanted it. */
  ended(): void {
    this.#leaveParent();
    for (const view of [...this.#views]) this.removeView(view);
    for (const child of this.#windows.childrenOf(this)) child.destroy();
    this.#windows.ended(this);
    this.closed.raise();
    this.#windows.afterEnd();
  }

  #drawAgain(): void {
    this.focusedView = null;
    for (const view of this.#views) view.forgetDrawing();
    this.placeViews();
  }

  #painted(): void {
    if (this.#hasPainted || !this.page.url || this.page.url === "about:blank") return;
    this.#hasPainted = true;
    this.page.command("Emulation.setFocusEmulationEnabled", { enabled: false });
    this.readyToShow.raise();
  }

  #shapeChanged({ x, y, width, height }: Extract<FromPage, { kind: "shape" }>): void {
    const factor = this.page.zoom;
    const size = { width: Math.round(width * factor), height: Math.round(height * factor) };
    const { bounds } = this;
    const hasNewSize = size.width !== bounds.width || size.height !== bounds.height;
    this.#bounds = this.#isVisible ? { x, y, ...size } : { ...bounds, ...size };
    if (hasNewSize) this.changed.raise("resized");
    // The browser doesn't tell when the user takes the window out of the full screen.
    if (hasNewSize && this.#isFullScreen) void this.#readState();
    // A new zoom looks like a new size to the page, and its views must stay where they are.
    this.placeViews();
  }

  #leftFullScreen(): void {
    if (!this.#isFullScreen) return;
    this.#isFullScreen = false;
    this.changed.raise("left-full-screen");
  }

  /** The browser tells that a page went out of sight or has another size, but not why. */
  async #readState(): Promise<void> {
    // The window may have gone out of sight because it is closing.
    const state = await this.page.target.windowState().catch(() => null);
    if (state === null) return;
    const isMinimized = state === "minimized";
    if (state === "fullscreen") this.#isFullScreen = true;
    else if (!isMinimized) this.#leftFullScreen();
    if (!this.isVisible || isMinimized === this.#isMinimized) return;
    this.#isMinimized = isMinimized;
    this.changed.raise(isMinimized ? "minimized" : "restored");
  }

  #move(bounds: Protocol.Browser.Bounds): void {
    if (!this.isDestroyed) this.page.target.move(bounds);
  }

  #standOverParent(): void {
    const { parent, modal } = this.options;
    if (modal && parent instanceof ChromiumWindow) this.#leaveParent = parent.standBehind(this);
  }

  #setInput(): void {
    this.page.command("Input.setIgnoreInputEvents", { ignore: this.#above.length > 0 });
  }
}

interface Focusable {
  focus(): void;
}
