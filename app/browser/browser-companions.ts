import type { Clock } from "../core/clock.ts";
import { BrowserManagedDownloads } from "./browser-managed-downloads.ts";
import { BrowserPageDriver } from "./browser-page-driver.ts";
import { BrowserPointerController } from "./browser-pointer-controller.ts";
import type { BrowserCompanions } from "./page-driver.ts";

export function createBrowserCompanions(clock: Clock): BrowserCompanions {
  return {
    createPointer: (contents, isVisible) => new BrowserPointerController(contents, isVisible, clock),
    createPageDriver: (parts) => new BrowserPageDriver(parts, clock),
    downloads: new BrowserManagedDownloads(),
  };
}
