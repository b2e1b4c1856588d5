import { dirname } from "node:path";
import type { Clipboard } from "../../app/platform/clipboard.ts";
import type { FileManager } from "../../app/platform/file-manager.ts";
import { type Command, openCommand, revealCommands, runFirst } from "../common/desktop-commands.ts";
import type { Boxes } from "./boxes.ts";
import type { Browser, Target, TargetOwner } from "./browser.ts";
import type { Browsers } from "./browsers.ts";
import { copyText } from "./copy-text.ts";
import type { Desk } from "./desk.ts";
import type { ChromiumStorages } from "./storage.ts";
import type { ChromiumWindows } from "./windows.ts";
import type { Words } from "./words.ts";

export interface OutsideWorldDeps {
  readonly browsers: Browsers;
  readonly storages: ChromiumStorages;
  readonly windows: ChromiumWindows;
  readonly desk: Desk;
  readonly boxes: Boxes;
  readonly words: Words;
  /** Then nothing leaves the browser; all is only noted on the desk. */
  readonly headless: boolean;
}

/**
 * Other programs. The browser itself plays the system's browser, with cookies of its own, so that signing in on a web
 * page works; for the rest the desktop is asked, and where it has no program for something, the user is told.
 */
export class OutsideWorld implements Clipboard, FileManager {
  readonly #deps: OutsideWorldDeps;

  constructor(deps: OutsideWorldDeps) {
    this.#deps = deps;
  }

  copyText(text: string): void {
    const { boxes, desk, windows, words } = this.#deps;
    desk.note("copyText", text);
    const window = windows.focused ?? windows.allWindows.at(-1) ?? null;
    void copyText(window?.page.topContext, text).then((isCopied) =>
      isCopied ? undefined : boxes.tell(window, words.cannotCopy, text),
    );
  }

  async openLink(address: string): Promise<void> {
    const { browsers, desk, headless, storages } = this.#deps;
    desk.note("openLink", address);
    if (!/^https?:/i.test(address)) return this.#hand([openCommand(address)], address);
    const browser = browsers.windows;
    const context = await storages.openStorage("system browser").contextIn(browser);
    const target = await browser.createPage(address, context);
    this.#release(browser, target);
    if (headless) return;
    const connection = await browser.connection;
    const { windowId } = await connection.browser.send("Browser.getWindowForTarget", { targetId: target.id });
    const bounds = { left: 60, top: 60, width: 1100, height: 800 };
    connection.browser.command("Browser.setWindowBounds", { windowId, bounds });
    target.session.command("Page.bringToFront");
  }

  async openPath(path: string): Promise<string> {
    this.#deps.desk.note("openPath", path);
    await this.#hand([openCommand(path)], path);
    return "";
  }

  revealPath(path: string): void {
    this.#deps.desk.note("revealPath", path);
    void this.#hand([...revealCommands(path), openCommand(dirname(path))], path);
  }

  /** When no program can show something, the user is told where it is. */
  async #hand(commands: readonly Command[], what: string): Promise<void> {
    const { boxes, headless, windows, words } = this.#deps;
    if (headless || (await runFirst(commands))) return;
    void boxes.tell(windows.focused ?? windows.allWindows.at(-1) ?? null, words.cannotOpen, what);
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
