import { join } from "node:path";
import type { Bounds } from "../../app/platform/events.ts";
import { Browser, type BrowserOptions, type Target } from "./browser.ts";
import { trustedFingerprints } from "./certificate.ts";
import { Downloads, type DownloadsDeps } from "./downloads.ts";
import type { Frames } from "./frames.ts";
import { type HeldKind, HeldRequests } from "./held-requests.ts";
import type { ChromiumStorages } from "./storage.ts";

export interface BrowsersOptions {
  readonly headless: boolean;
  readonly devToolsPort: number | null;
  readonly locale: string;
  readonly log: (text: string) => void;
  readonly chooseSavePath: DownloadsDeps["chooseSavePath"];
  /** What each display leaves to windows, the main one first. */
  readonly foundDisplays: (workAreas: readonly Bounds[]) => void;
  /** How many pixels of the windows' display are as wide as one of a page. */
  readonly density: () => number;
  /** The browser with the windows could not start, or has ended by itself. */
  readonly ended: (error: Error) => void;
}

/**
 * For a browser without a screen: tests start one every few seconds, and each process less saves them the loading of the whole
 * program. On a screen, the windows should outlive a fault of the graphics card's driver.
 */
const FEW_PROCESSES = ["--in-process-gpu", "--enable-features=NetworkServiceInProcess2"];

/**
 * The two browsers: one has the windows, the other, which never shows itself, has the views. So a view's popups cannot
 * appear on the screen or take the keyboard.
 */
export class Browsers {
  readonly #options: BrowsersOptions;
  readonly #folder: () => string;
  readonly #frames: Frames;
  readonly #storages: ChromiumStorages;
  #windows: Browser | null = null;
  #views: Browser | null = null;
  #displays: Promise<void> = Promise.resolve();

  constructor(options: BrowsersOptions, folder: () => string, frames: Frames, storages: ChromiumStorages) {
    this.#options = options;
    this.#folder = folder;
    this.#frames = frames;
    this.#storages = storages;
  }

  /** Starts at the first use. */
  get windows(): Browser {
    if (this.#windows) return this.#windows;
    const { headless, devToolsPort } = this.#options;
    const { mainStorage } = this.#storages;
    this.#windows = this.#start("browser", "documents", this.#options.ended, async () => [
      `--proxy-server=http://127.0.0.1:${await mainStorage.proxy.port}`,
      "--no-startup-window",
      // The browser lives on after its last window, like the application.
      "--keep-alive-for-test",
      ...(headless ? ["--headless"] : []),
      ...(devToolsPort === null ? [] : [`--remote-debugging-port=${devToolsPort}`]),
    ]);
    mainStorage.keepIn(this.#windows);
    const { connection, extension } = this.#windows;
    this.#displays = extension.workAreas().then(this.#options.foundDisplays);
    this.#displays.catch(async (error: Error) => {
      const browser = await connection.catch(() => null);
      // The browser's end is told elsewhere.
      if (browser && !browser.browser.isClosed) this.#options.log(`Windows will have bars: ${error.message}`);
    });
    return this.#windows;
  }

  /**
   * Opens a window with nothing but its page, in the browser's own storage or another one. `place` is called once the displays
   * are known.
   */
  async openWindow(place: () => Bounds, browserContextId?: string): Promise<Target> {
    const { windows } = this;
    const isAble = await this.#displays.then(
      () => true,
      () => false,
    );
    return isAble
      ? windows.take(await windows.extension.openWindow(place(), browserContextId))
      : windows.createPage("about:blank", browserContextId);
  }

  get views(): Browser {
    if (this.#views) return this.#views;
    const { windows } = this;
    const { devToolsPort } = this.#options;
    const ended = (error: Error) => {
      this.#options.log(error.message);
      const owners = this.#views?.owners.values() ?? [];
      this.#views = null;
      // The application loses its views, and can open others.
      for (const owner of [...owners]) owner.ended();
    };
    this.#views = this.#start("browser-views", "everything", ended, async () => {
      const { browser } = await windows.connection;
      const { userAgent } = await browser.send("Browser.getVersion");
      return [
        "--headless",
        "--no-startup-window",
        // This browser has no display. Without this, its pictures would be blurred on a denser one.
        `--force-device-scale-factor=${this.#options.density()}`,
        // Sites treat a browser that says it is automated as a robot. And this browser can't ask for a file's place: without
        // the call for it, pages download instead.
        "--disable-blink-features=AutomationControlled,FileSystemAccessLocal",
        // A mouse that can hover: without a screen the browser would tell of none, and sites lay themselves out for touch.
        "--blink-settings=primaryPointerType=4,availablePointerTypes=4,primaryHoverType=2,availableHoverTypes=2",
        // Else a page would learn the addresses of this computer, and speak past the proxy.
        "--webrtc-ip-handling-policy=disable_non_proxied_udp",
        `--user-agent=${userAgent.replace("Headless", "")}`,
        // Every view has a storage with a proxy of its own; the browser itself has no business in the network.
        "--proxy-server=http://127.0.0.1:1",
        ...(devToolsPort === null ? [] : [`--remote-debugging-port=${devToolsPort + 1}`]),
      ];
    });
    return this.#views;
  }

  async close(): Promise<void> {
    await Promise.all([this.#views?.close(), this.#windows?.close()]);
  }

  end(): void {
    // The browser of the views keeps nothing. With pages, it could take so long to end that the next start can't have its
    // profile.
    if (this.#views?.owners.size) this.#views.kill();
    else this.#views?.end();
    this.#windows?.end();
  }

  #start(
    name: string,
    held: HeldKind,
    ended: BrowserOptions["ended"],
    flags: BrowserOptions["flags"],
  ): Browser {
    const trusted = [this.#storages.certificate.fingerprint, ...trustedFingerprints()];
    const { chooseSavePath, headless, locale, log } = this.#options;
    return new Browser({
      profileDir: join(this.#folder(), name),
      // When a page of a stranger has such a link, the application itself asks the user.
      keepsLinks: held === "everything",
      flags: async () => [
        `--ignore-certificate-errors-spki-list=${trusted.join()}`,
        `--lang=${locale}`,
        ...(headless ? FEW_PROCESSES : []),
        ...(await flags()),
      ],
      log,
      ended,
      prepare: (browser, session) => {
        const shared = { frames: this.#frames, storages: this.#storages, log };
        new Downloads(browser, { ...shared, chooseSavePath }).follow(session);
        return new HeldRequests(browser, this.#frames, this.#storages).start(session, held);
      },
    });
  }
}
