import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { Browser, Target } from "./browser.ts";
import type { Desk } from "./desk.ts";
import type { Session } from "./protocol.ts";
import type { Surroundings } from "./theme.ts";
import { type FromPage, fromWire, type PageSetup, toWire } from "./wire.ts";

/**
 * The browser's first page. It shows the desk to a developer while something waits there, opens the application's
 * windows, and keeps the browser alive without any.
 */
export class DeskPage {
  readonly #browser: Browser;
  readonly #desk: Desk;
  readonly #target: Promise<Target>;
  #opening: Promise<unknown> = Promise.resolve();
  readonly #headless: boolean;
  #isShown = true;

  constructor(browser: Browser, desk: Desk, pageCode: string, headless: boolean) {
    this.#headless = headless;
    this.#browser = browser;
    this.#desk = desk;
    this.#target = this.#prepare(pageCode);
    this.#target.catch(() => {});
    desk.changed.listen(() => this.#show());
  }

  /** A window without tabs or address bar, which only a page can open. One at a time, to know whose it is. */
  openWindow(): Promise<Target> {
    const opened = this.#opening.then(async () => {
      const { id, session } = await this.#target;
      const target = this.#browser.take(id);
      const expression = `void open("about:blank", "_blank", "popup,noopener")`;
      await session.send("Runtime.evaluate", { expression, userGesture: true });
      return target;
    });
    this.#opening = opened.catch(() => {});
    return opened;
  }

  async surroundings(): Promise<Surroundings> {
    const { session } = await this.#target;
    const { result } = await session.send("Runtime.evaluate", {
      expression: `({
        isDark: matchMedia("(prefers-color-scheme: dark)").matches,
        workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
      })`,
      returnByValue: true,
    });
    return result.value as Surroundings;
  }

  async #prepare(pageCode: string): Promise<Target> {
    const target = await this.#browser.firstPage();
    const { session } = target;
    session.on("Runtime.bindingCalled", ({ payload }) => {
      const message = fromWire(payload) as FromPage;
      if (message.kind === "desk") this.#desk.press(message.item, message.button, message.field);
    });
    await Promise.all([
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: "hostCall" }),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
    // Windows do not wait until there is something to see here.
    this.#fill(session, pageCode).catch(() => {});
    return target;
  }

  async #fill(session: Session, pageCode: string): Promise<void> {
    const isLoaded = `location.protocol === "data:" && document.readyState === "complete"`;
    while (!(await session.send("Runtime.evaluate", { expression: isLoaded })).result.value) await wait(20);
    const setup: PageSetup = { world: "desk", secret: "", script: null, place: "window" };
    await session.send("Runtime.evaluate", {
      expression: `{ const hostSetup = ${JSON.stringify(setup)};\n${pageCode}\n}`,
    });
    this.#show();
  }

  #show(): void {
    this.#target
      .then(async ({ id, session }) => {
        const text = JSON.stringify(toWire({ kind: "desk", cards: this.#desk.cards }));
        session.command("Runtime.evaluate", { expression: `hostReceive(${text})` });
        const isWanted = this.#desk.waiting.some(({ isInBrowser }) => !isInBrowser);
        if (this.#headless || isWanted === this.#isShown) return;
        this.#isShown = isWanted;
        const { browser } = await this.#browser.connection;
        const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId: id });
        const move = (bounds: Protocol.Browser.Bounds) =>
          browser.command("Browser.setWindowBounds", { windowId, bounds });
        if (!isWanted) return move({ windowState: "minimized" });
        move({ windowState: "normal" });
        // Until the window manager has brought it back, it takes no place.
        await wait(100);
        move({ left: 80, top: 80, width: 460, height: 600 });
        session.command("Page.bringToFront");
      })
      .catch(() => {});
  }
}
