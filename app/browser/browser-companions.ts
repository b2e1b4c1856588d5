import { DesktopBrowserError } from "./desktop-browser-error.ts";
import type { BrowserCompanions, BrowserDownloadStore, BrowserPointer } from "./page-driver.ts";

/** Nothing drives pages yet: every request that needs it is refused before anything has started. */
export function createBrowserCompanions(): BrowserCompanions {
  return {
    createPointer: () => new QuietPointer(),
    createPageDriver: () => {
      throw unavailable("BROWSER_UNAVAILABLE", "Browser control is not available in this version.");
    },
    downloads: NO_DOWNLOADS,
  };
}

function unavailable(code: string, message: string): DesktopBrowserError {
  const details = { outcome: "not_started", retryable: false, recovery: "stop" } as const;
  return new DesktopBrowserError(code, message, 409, details);
}

class QuietPointer implements BrowserPointer {
  currentPosition = () => null;
  update = async () => {};
  pauseForScreenshot = <T>(capture: () => Promise<T>) => capture();
  setTask = async () => {};
  touch = async () => {};
  navigationStarted = () => {};
  documentReady = () => {};
  sync = async () => {};
  dispose = () => {};
}

const noDownloads = async () => {
  throw unavailable("DOWNLOAD_UNAVAILABLE", "A private download artifact could not be created.");
};

const NO_DOWNLOADS: BrowserDownloadStore = {
  arm: noDownloads,
  isArmed: () => false,
  capture: () => false,
  inspect: noDownloads,
  exportPdf: noDownloads,
  disposePage: async () => {},
};
