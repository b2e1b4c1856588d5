import type { Platform } from "../../app/platform/platform.ts";
import { ElectronApplication, type ElectronFacts, ElectronInstance, electronSchemes } from "./application.ts";
import { ElectronBridge } from "./bridge.ts";
import {
  ElectronPower,
  ElectronUpdater,
  electronClipboard,
  electronDialogs,
  electronEncryption,
  electronFileManager,
  electronTheme,
} from "./desktop.ts";
import { electronMenus, electronTrays } from "./menus.ts";
import { Pages } from "./pages.ts";
import { electronPorts } from "./ports.ts";
import { ElectronStorages } from "./storage.ts";
import { ElectronViews } from "./views.ts";
import { ElectronWindows } from "./windows.ts";

export interface ElectronOptions extends ElectronFacts {
  readonly pageScriptsDir: string;
}

/** The released application's platform: nearly every operation is one call of the engine. */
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
    dialogs: electronDialogs,
    menus: electronMenus,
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
