import type { Clock } from "../core/clock.ts";
import { BrowserManagedDownloads } from "./browser-managed-downloads.ts";
import { BrowserPageDriver } from "./driver/browser-page-driver.ts";
import { BrowserPointerController } from "./driver/browser-pointer-controller.ts";
import type { BrowserCompanions } from "./driver/page-driver.ts";

export function createBrowserCompanions(clock: Clock): BrowserCompanions {
  return {
    createPointer: (contents, isVisible) => new BrowserPointerController(contents, isVisible, clock),
    createPageDriver: (parts) => new BrowserPageDriver(parts, clock),
    downloads: new BrowserManagedDownloads(),
  };
}
