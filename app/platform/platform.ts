import type { Application } from "./application.ts";
import type { Bridge } from "./bridge.ts";
import type { Clipboard } from "./clipboard.ts";
import type { Dialogs } from "./dialogs.ts";
import type { Encryption } from "./encryption.ts";
import type { FileManager } from "./file-manager.ts";
import type { Instance } from "./instance.ts";
import type { Menus } from "./menus.ts";
import type { Ports } from "./ports.ts";
import type { Power } from "./power.ts";
import type { Schemes } from "./schemes.ts";
import type { Storages } from "./storage.ts";
import type { Theme } from "./theme.ts";
import type { Trays } from "./tray.ts";
import type { Updater } from "./updater.ts";
import type { Views } from "./views.ts";
import type { Windows } from "./windows.ts";

/** Everything that the shell asks of its web-view platform, one facility a member. A host answers it. */
export interface Platform {
  readonly application: Application;
  readonly instance: Instance;
  readonly schemes: Schemes;
  readonly windows: Windows;
  readonly views: Views;
  readonly storages: Storages;
  readonly bridge: Bridge;
  readonly dialogs: Dialogs;
  readonly menus: Menus;
  readonly trays: Trays;
  readonly clipboard: Clipboard;
  readonly fileManager: FileManager;
  readonly theme: Theme;
  readonly power: Power;
  readonly encryption: Encryption;
  readonly updater: Updater;
  readonly ports: Ports;
}
