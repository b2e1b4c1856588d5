import type { Size } from "../../app/platform/events.ts";
import { backgroundOf } from "./background.ts";
import type { Target, TargetOwner } from "./browser.ts";
import type { Browsers } from "./browsers.ts";
import { type Session, SessionClosed } from "./protocol.ts";
import type { Card, FromSmallWindow, ToSmallWindow } from "./small-wire.ts";
import type { ChromiumTheme } from "./theme.ts";
import type { ChromiumWindow } from "./window.ts";
import type { ChromiumWindows } from "./windows.ts";
import { fromWire, toWire } from "./wire.ts";

export interface SmallWindowsDeps {
  readonly browsers: Browsers;
  readonly windows: ChromiumWindows;
  readonly theme: ChromiumTheme;
  /** The bundled script of these pages. */
  readonly code: string;
}

export interface SmallWindowOptions {
  readonly card: Card;
  readonly size: Size;
  /** Stands behind the small window, and takes no input meanwhile. */
  readonly over: ChromiumWindow | null;
  heard(message: FromSmallWindow): void;
  /** Once, whoever closed it. */
  closed(): void;
}

/**
 * A window of the host itself, such as a message box. The application never hears of it: its page is none of the
 * platform's, and shows nothing but the card.
 */
export class SmallWindow implements TargetOwner {
  readonly #deps: SmallWindowsDeps;
  readonly #options: SmallWindowOptions;
  readonly #session: Promise<Session>;
  readonly #stops: readonly (() => void)[];
  #target: Target | null = null;
  #isClosed = false;

  constructor(deps: SmallWindowsDeps, options: SmallWindowOptions) {
    this.#deps = deps;
    this.#options = options;
    const { over } = options;
    this.#stops = over ? [over.standBehind(this), over.closed.listen(() => this.close())] : [];
    this.#session = this.#open();
    // A browser that cannot open it has ended, or will never show anything.
    this.#session.catch(() => this.ended());
  }

  tell(message: ToSmallWindow): void {
    const text = JSON.stringify(toWire(message));
    this.#command((session) => session.command("Runtime.evaluate", { expression: `hostReceive(${text})` }));
  }

  focus(): void {
    this.#command((session) => session.command("Page.bringToFront"));
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    for (const stop of this.#stops) stop();
    this.#command(() => this.#closeTarget());
    this.#options.closed();
  }

  ended(): void {
    if (this.#target) this.#deps.browsers.windows.owners.delete(this.#target.id);
    this.close();
  }

  /** Nothing in it can crash by itself, and a dead page could never answer. */
  crashed(): void {
    this.close();
  }

  described(): void {}

  opened(popup: Target): void {
    this.#deps.browsers.windows.refuse(popup);
  }

  async #open(): Promise<Session> {
    const { browsers, windows, theme, code } = this.#deps;
    const { card, over, size } = this.#options;
    await new Promise((resolve) => setImmediate(resolve));
    // A test has answered at once, so no window is needed.
    if (this.#isClosed) throw new SessionClosed();
    const target = await browsers.openWindow(() => windows.placeFor(size, over));
    this.#target = target;
    browsers.windows.owners.set(target.id, this);
    const { session } = target;
    session.on("Runtime.bindingCalled", ({ payload }) => this.#hear(fromWire(payload) as FromSmallWindow));
    await Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: "hostCall" }),
      session.send("Emulation.setEmulatedMedia", theme.media),
      session.send(
        "Emulation.setDefaultBackgroundColorOverride",
        backgroundOf(theme.isDark ? "#1d2220" : "#ffffff"),
      ),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
    await session.send("Runtime.evaluate", {
      expression: `{ const hostCard = ${JSON.stringify(card)};\n${code}\n}`,
    });
    // The window has the focus already, but not always its page.
    session.command("Page.bringToFront");
    return session;
  }

  #hear(message: FromSmallWindow): void {
    if (message.kind === "height") this.#fit(message.height);
    else if (!this.#isClosed) this.#options.heard(message);
  }

  /** Only the page knows how much room its text takes. */
  #fit(height: number): void {
    const { browsers, windows } = this.#deps;
    const { size, over } = this.#options;
    if (height === size.height) return;
    const { x, y, ...room } = windows.placeFor({ width: size.width, height }, over);
    browsers.windows.connection
      .then(async ({ browser }) => {
        const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId: this.#target?.id });
        browser.command("Browser.setWindowBounds", { windowId, bounds: { left: x, top: y } });
        browser.command("Browser.setContentsSize", { windowId, ...room });
      })
      .catch(() => {});
  }

  async #closeTarget(): Promise<void> {
    const { browser } = await this.#deps.browsers.windows.connection;
    await browser.send("Target.closeTarget", { targetId: this.#target?.id ?? "" });
    this.#options.over?.focus();
  }

  #command(act: (session: Session) => void | Promise<void>): void {
    this.#session.then(act).catch(() => {});
  }
}
