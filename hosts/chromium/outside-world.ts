import type { Clipboard } from "../../app/platform/clipboard.ts";
import type { FileManager } from "../../app/platform/file-manager.ts";
import type { Browser, Target, TargetOwner } from "./browser.ts";
import type { Browsers } from "./browsers.ts";
import type { Desk } from "./desk.ts";
import type { ChromiumStorages } from "./storage.ts";

/**
 * Other programs, as far as this host has them. The browser itself plays the system's browser, with cookies of its own,
 * so that signing in on a web page works; the rest is noted on the desk.
 */
export class OutsideWorld implements Clipboard, FileManager {
  readonly #browsers: Browsers;
  readonly #storages: ChromiumStorages;
  readonly #desk: Desk;
  readonly #headless: boolean;

  constructor(browsers: Browsers, storages: ChromiumStorages, desk: Desk, headless: boolean) {
    this.#browsers = browsers;
    this.#storages = storages;
    this.#desk = desk;
    this.#headless = headless;
  }

  copyText(text: string): void {
    this.#desk.note("copyText", text);
  }

  async openLink(address: string): Promise<void> {
    this.#desk.note("openLink", address);
    if (!/^https?:/i.test(address)) return;
    const browser = this.#browsers.windows;
    const context = await this.#storages.openStorage("system browser").contextIn(browser);
    const target = await browser.createPage(address, context);
    this.#release(browser, target);
    if (this.#headless) return;
    const connection = await browser.connection;
    const { windowId } = await connection.browser.send("Browser.getWindowForTarget", { targetId: target.id });
    const bounds = { left: 60, top: 60, width: 1100, height: 800 };
    connection.browser.command("Browser.setWindowBounds", { windowId, bounds });
    target.session.command("Page.bringToFront");
  }

  async openPath(path: string): Promise<string> {
    this.#desk.note("openPath", path);
    return "";
  }

  revealPath(path: string): void {
    this.#desk.note("revealPath", path);
  }

  /** Such a page, and every page that it opens, is left to itself. */
  #release(browser: Browser, target: Target): void {
    const owner: TargetOwner = {
      crashed: () => {},
      described: () => {},
      ended: () => browser.owners.delete(target.id),
      opened: (popup) => this.#release(browser, popup),
    };
    browser.owners.set(target.id, owner);
    target.session.command("Runtime.runIfWaitingForDebugger");
  }
}
