import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Platform } from "../../app/platform/platform.ts";
import { BridgeHub } from "../common/bridge-hub.ts";
import { localPorts } from "../common/port.ts";
import { ChromiumApplication } from "./application.ts";
import { Boxes } from "./boxes.ts";
import { Browsers } from "./browsers.ts";
import { Desk } from "./desk.ts";
import { openDesk } from "./desk-window.ts";
import { ChromiumDialogs } from "./dialogs.ts";
import { FileKeyEncryption } from "./encryption.ts";
import { Frames } from "./frames.ts";
import { InstanceLock } from "./instance-lock.ts";
import { ChromiumMenus } from "./menus.ts";
import { OutsideWorld } from "./outside-world.ts";
import type { PageServices } from "./page-services.ts";
import { ChromiumStorages } from "./storage.ts";
import { ChromiumTheme } from "./theme.ts";
import { NoUpdater, noTrays } from "./unsupported.ts";
import { ChromiumViews } from "./views.ts";
import { ChromiumWindows } from "./windows.ts";
import { wordsFor } from "./words.ts";

export interface ChromiumOptions {
  readonly version?: string;
  readonly isPackaged?: boolean;
  readonly appDir?: string;
  readonly resourcesDir?: string;
  readonly downloadsDir?: string;
  readonly userDataDir?: string;
  /** Another system's name, to try its branches; the browser stays where it is. */
  readonly platform?: NodeJS.Platform;
  readonly arch?: string;
  /** Shows no windows on a screen. This is the default where there is no display. */
  readonly headless?: boolean;
  /** Opens the desk's window beside the application's own. */
  readonly desk?: boolean;
  /** Lets a developer's tools look at the windows on this port of 127.0.0.1, and at embedded views on the next one. */
  readonly devToolsPort?: number;
  /** Where the bundled page script lies. */
  readonly pageScriptsDir?: string;
  readonly log?: (text: string) => void;
  /** Starts another process like this one. A host inside a test does nothing. */
  readonly startAgain?: () => void;
  /** Ends the process. A host inside a test only takes note. */
  readonly exit?: (status: number) => void;
}

export interface ChromiumHost {
  readonly platform: Platform;
  /** What the application asked of the desktop, and the way to answer. */
  readonly desk: Desk;
  /** Ends the browsers and whatever else the host has started. */
  close(): Promise<void>;
}

const here = dirname(fileURLToPath(import.meta.url));
/** The same from the sources and from the bundle: both lie two folders deep. */
const root = dirname(dirname(here));

/**
 * The platform on an installed Chromium. Nothing starts before the application has settled its user-data directory and
 * asked for the instance lock; then the browser starts beside the application's own work.
 */
export function createChromiumPlatform(options: ChromiumOptions = {}): ChromiumHost {
  const { headless = !hasDisplay(), pageScriptsDir = join(here, "page") } = options;
  const log = options.log ?? (() => {});
  const locale = Intl.DateTimeFormat().resolvedOptions().locale;
  const folder = () => join(application.userDataDir, "chromium");
  const words = wordsFor(locale);
  const frames = new Frames();
  const desk = new Desk();
  const storages = new ChromiumStorages(log);
  const theme = new ChromiumTheme(() => {
    for (const page of services.pages) page.command("Emulation.setEmulatedMedia", theme.media);
  });
  let lastId = 0;
  let hasFailed = false;
  const services: PageServices = {
    frames,
    pages: new Set(),
    bridge: new BridgeHub(),
    desk,
    words,
    get boxes() {
      return boxes;
    },
    get menus() {
      return menus;
    },
    theme,
    pageCode: readFileSync(join(pageScriptsDir, "bridge.js"), "utf8"),
    permissionCode: readFileSync(join(pageScriptsDir, "permission-calls.js"), "utf8"),
    secret: randomUUID(),
    nextId: () => ++lastId,
    log,
  };

  const browsers = new Browsers(
    {
      headless,
      devToolsPort: options.devToolsPort ?? null,
      locale,
      log,
      chooseSavePath: (window, suggested, title) => dialogs.chooseSavePath(window, { suggested, title }),
      foundDisplays: (workAreas) => {
        const [first, ...others] = workAreas;
        // Without a screen the browser makes up a small one, which limits nothing.
        if (first && !headless) theme.workAreas = [first, ...others];
      },
      density: () => theme.density,
      ended: (error) => {
        console.error(error.message);
        hasFailed = true;
        for (const page of [...services.pages]) page.ended();
        // The user can't be asked any more, so the application leaves as it does after a signal.
        if (!process.emit("SIGTERM", "SIGTERM")) application.quit();
      },
    },
    folder,
    frames,
    storages,
  );
  const exit = options.exit ?? ((status) => process.exit(status));
  const windows = new ChromiumWindows({ services, browsers, storages, headless });
  const small = { browsers, windows, theme, code: readFileSync(join(pageScriptsDir, "small.js"), "utf8") };
  const boxes = new Boxes({ ...small, desk, words, isPromised: (path) => storages.isPromised(path) });
  let hasStarted = false;
  const start = () => {
    if (hasStarted) return;
    hasStarted = true;
    browsers.windows.extension.turnedTo.listen((page) => windows.turnedTo(page));
    if (!options.desk) return;
    // Opened earlier, the desk would lie behind the application's window.
    const stop = windows.shown.listen(() => {
      stop();
      openDesk(small, desk);
    });
  };
  const application = new ChromiumApplication(
    {
      version: options.version ?? "0.0.0-dev",
      isPackaged: options.isPackaged ?? true,
      platform: options.platform ?? process.platform,
      arch: options.arch ?? process.arch,
      appDir: options.appDir ?? join(root, "app"),
      resourcesDir: options.resourcesDir ?? join(root, "build", "resources"),
      downloadsDir: options.downloadsDir ?? join(homedir(), "Downloads"),
      userDataDir: options.userDataDir ?? defaultUserDataDir(),
      locale,
    },
    {
      windows,
      browsers,
      desk,
      start,
      startAgain: options.startAgain ?? (() => {}),
      exit: (status) => exit(status || (hasFailed ? 1 : 0)),
    },
  );
  const dialogs = new ChromiumDialogs({
    ...{ desk, boxes, words, downloadsDir: application.downloadsDir },
    hasScreen: () => hasStarted && !headless,
  });
  const menus = new ChromiumMenus({
    desk,
    words,
    focusedPage: () => windows.focusedPage,
    quit: () => application.quit(),
  });
  const instance = new InstanceLock(folder, () => application.whenReady(), start);
  const outside = new OutsideWorld({ browsers, storages, windows, desk, boxes, words, headless });
  desk.sessionEndAsked.listen(() => {
    for (const window of windows.allWindows) window.systemEndAsked.raise();
  });
  desk.sessionEnding.listen(() => {
    for (const window of windows.allWindows) window.systemEnding.raise();
  });

  return {
    desk,
    platform: {
      application,
      instance,
      // Every such address works as soon as a storage serves it.
      schemes: { declareSchemes: () => {} },
      windows,
      views: new ChromiumViews(services, browsers),
      storages,
      bridge: services.bridge,
      dialogs,
      menus,
      trays: noTrays,
      clipboard: outside,
      fileManager: outside,
      theme,
      power: { suspended: desk.suspended, resumed: desk.resumed },
      encryption: new FileKeyEncryption(() => join(folder(), "encryption.key")),
      updater: new NoUpdater(),
      ports: localPorts,
    },
    async close() {
      instance.close();
      await browsers.close();
      storages.close();
    },
  };
}

export function hasDisplay(): boolean {
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

function defaultUserDataDir(): string {
  const { env, platform } = process;
  const home =
    platform === "win32"
      ? env.APPDATA
      : platform === "darwin"
        ? join(homedir(), "Library", "Application Support")
        : env.XDG_CONFIG_HOME;
  return join(home || join(homedir(), ".config"), "Pellowmarsh Development");
}
