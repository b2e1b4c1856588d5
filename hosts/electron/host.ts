import type { Platform } from "../../app/platform/platform.ts";
import { ElectronApplication, type ElectronFacts, ElectronInstance, electronSchemes } from "./application.ts";
import { ElectronBridge } from "./bridge.ts";
import {
  createElectronDialogs,
  ElectronPower,
  electronClipboard,
  electronEncryption,
  electronFileManager,
  electronTheme,
} from "./desktop.ts";
import { createElectronMenus, electronTrays } from "./menus.ts";
import { Pages } from "./pages.ts";
import { electronPorts } from "./ports.ts";
import { ElectronStorages } from "./storage.ts";
import { ElectronUpdater } from "./updater.ts";
import { ElectronViews } from "./views.ts";
import { ElectronWindows } from "./windows.ts";

export interface ElectronOptions extends ElectronFacts {
  readonly pageScriptsDir: string;
}

/**
 * The released application's platform: nearly every operation is one call of the engine. Two do less than promised:
 * - `page.reload` does nothing, and never settles, where a form was sent to get the page and nobody has attached to its
 *   DevTools channel.
 * - `storage.serve`: the request's signal stays silent. A page that gives up cancels the response's body instead.
 */
export function createElectronPlatform(options: ElectronOptions): Platform {
  const storages: ElectronStorages = new ElectronStorages((contents) => pages.of(contents));
  const pages = new Pages(storages, options.pageScriptsDir);
  return {
    application: new ElectronApplication(pages, options),
    instance: new ElectronInstance(),
    schemes: electronSchemes,
    windows: new ElectronWindows(pages),
    views: new ElectronViews(pages),
    storages,
    bridge: new ElectronBridge(pages),
    dialogs: createElectronDialogs(),
    menus: createElectronMenus(pages),
    trays: electronTrays,
    clipboard: electronClipboard,
    fileManager: electronFileManager,
    theme: electronTheme,
    power: new ElectronPower(),
    encryption: electronEncryption,
    updater: new ElectronUpdater(),
    ports: electronPorts,
  };
}
