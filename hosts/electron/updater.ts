import { autoUpdater as engineUpdater } from "electron";
import type { AppUpdater } from "electron-updater";
import { type Clock, inTime, systemClock } from "../../app/core/clock.ts";
import { Signal } from "../../app/core/signal.ts";
import type { Updater } from "../../app/platform/updater.ts";

type Library = typeof import("electron-updater");

const CHECK_TIMEOUT_MS = 60_000;
const DOWNLOAD_TIMEOUT_MS = 60 * 60 * 1000;

/** The library is large, and most starts never need it. */
async function loadLibrary(): Promise<Library> {
  const { default: library } = await import("electron-updater");
  return library;
}

/**
 * The native in-place updater. The library behind it sets no time limits and joins whatever hangs, so a check that takes too
 * long ends with a new updater in place of the old one.
 */
export class ElectronUpdater implements Updater {
  readonly progress = new Signal<{ readonly percent: number }>();
  readonly downloaded = new Signal<{ readonly version: string }>();
  readonly failed = new Signal<{ readonly error: Error }>();
  readonly #load: () => Promise<Library>;
  readonly #clock: Clock;
  #options: Parameters<Updater["configure"]>[0] | null = null;
  #feed: Parameters<Updater["setFeed"]>[0] | null = null;
  #updater: AppUpdater | null = null;

  constructor(load = loadLibrary, clock = systemClock) {
    this.#load = load;
    this.#clock = clock;
  }

  configure(options: Parameters<Updater["configure"]>[0]): void {
    this.#options = options;
  }

  setFeed(feed: Parameters<Updater["setFeed"]>[0]): void {
    this.#feed = feed;
  }

  async check(): Promise<{ readonly available: boolean; readonly version: string }> {
    if (!this.#feed) throw new Error("The updater has no feed.");
    const { base: url, channel, allowLowerVersion } = this.#feed;
    const updater = await this.#open();
    updater.setFeedURL({ provider: "generic", url, channel });
    updater.allowDowngrade = allowLowerVersion;
    const result = await inTime(this.#clock, CHECK_TIMEOUT_MS, updater.checkForUpdates(), () => {
      this.#updater = null;
      throw new Error("The update feed did not answer in time.");
    });
    if (!result) throw new Error("This installation cannot update itself.");
    return { available: result.isUpdateAvailable, version: result.updateInfo.version };
  }

  async download(): Promise<void> {
    const { CancellationToken } = await this.#load();
    const updater = await this.#open();
    const token = new CancellationToken();
    // The cancelled download's end is awaited all the same: the next one would meet its half-written file.
    const stopClock = this.#clock.after(DOWNLOAD_TIMEOUT_MS, () => token.cancel());
    try {
      await updater.downloadUpdate(token);
    } finally {
      stopClock();
    }
  }

  quitAndInstall(): void {
    if (!this.#updater) throw new Error("No update has been downloaded.");
    const listeners = () => engineUpdater.listeners("update-downloaded") as (() => void)[];
    const before = listeners();
    // On macOS a refused try leaves its listener behind, which would install once more after the next one.
    this.#updater.once("error", () => {
      const left = listeners().filter((each) => !before.includes(each));
      for (const listener of left) engineUpdater.off("update-downloaded", listener);
    });
    this.#updater.quitAndInstall(false, true);
  }

  async #open(): Promise<AppUpdater> {
    if (this.#updater) return this.#updater;
    if (!this.#options) throw new Error("The updater is not configured.");
    const { log, requestHeaders, verifyWindowsInstaller } = this.#options;
    const { MacUpdater, NsisUpdater } = await this.#load();
    const updater = process.platform === "darwin" ? new MacUpdater() : new NsisUpdater();
    this.#updater = updater;
    if (updater instanceof NsisUpdater) {
      // The library's own check accepts every installer where it can't ask PowerShell.
      updater.verifyUpdateCodeSignature = async (_publishers, path) => {
        await verifyWindowsInstaller(path);
        return null;
      };
    }
    updater.logger = { info: log, warn: log, error: log };
    updater.requestHeaders = { ...requestHeaders };
    updater.autoDownload = false;
    updater.autoInstallOnAppQuit = false;
    // Releases have neither block maps nor a small installer that fetches the rest.
    updater.disableDifferentialDownload = true;
    updater.disableWebInstaller = true;
    // An updater that was given up may still raise events.
    const ifCurrent = (hear: () => void) => {
      if (this.#updater === updater) hear();
    };
    updater.on("download-progress", ({ percent }) => ifCurrent(() => this.progress.raise({ percent })));
    updater.on("update-downloaded", ({ version }) => ifCurrent(() => this.downloaded.raise({ version })));
    updater.on("error", (error) => ifCurrent(() => this.failed.raise({ error })));
    return updater;
  }
}
