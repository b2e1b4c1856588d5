import type { Plain } from "../../app/platform/events.ts";
import type { Platform } from "../../app/platform/platform.ts";
import type { SchemeName } from "../../app/platform/schemes.ts";
import { localPorts } from "../common/port.ts";
import { type Answers, defaultAnswers } from "./answers.ts";
import { MemoryApplication, type MemoryFacts, MemoryInstance } from "./application.ts";
import { MemoryBridge, pageHostFor, type SpeakingFrame } from "./bridge.ts";
import {
  MemoryClipboard,
  MemoryDialogs,
  MemoryEncryption,
  MemoryFileManager,
  MemoryMenus,
  MemoryPower,
  MemorySchemes,
  MemoryTheme,
  MemoryTrays,
  MemoryUpdater,
} from "./desktop.ts";
import type { MemoryFrame } from "./frames.ts";
import { type Asked, Journal } from "./journal.ts";
import { MemoryPage } from "./page.ts";
import { MemoryStorage, MemoryStorages } from "./storage.ts";
import { MemoryViews } from "./views.ts";
import { MemoryWindows } from "./windows.ts";
import type { World } from "./world.ts";

export { chooseEntry } from "./desktop.ts";
export { MemoryPage, MemoryStorage };

export interface MemoryOptions extends Partial<Omit<MemoryFacts, "platform">> {
  readonly platform?: "darwin" | "win32" | "linux";
  /** False for a test of the application's start: `becomeReady` then says when. True when left out. */
  readonly isReady?: boolean;
}

/**
 * A desktop that exists only in memory: it keeps every command on record, and a test raises any event, in any order.
 * Each member has the application's interface and, beyond it, what a test needs.
 */
export class MemoryHost implements Platform {
  /** This host, as the application knows it. */
  readonly platform: Platform = this;
  /** What the user, the pages and the network answer; replace what matters. */
  readonly answers: Answers = defaultAnswers();

  readonly application: MemoryApplication;
  readonly instance: MemoryInstance;
  readonly schemes: MemorySchemes;
  readonly windows: MemoryWindows;
  readonly views: MemoryViews;
  readonly storages: MemoryStorages;
  readonly bridge = new MemoryBridge();
  readonly dialogs: MemoryDialogs;
  readonly menus: MemoryMenus;
  readonly trays: MemoryTrays;
  readonly clipboard = new MemoryClipboard();
  readonly fileManager: MemoryFileManager;
  readonly theme: MemoryTheme;
  readonly power = new MemoryPower();
  readonly encryption: MemoryEncryption;
  readonly updater: MemoryUpdater;
  readonly ports = localPorts;

  readonly #journal = new Journal();

  constructor(options: MemoryOptions = {}) {
    let ids = 0;
    const platform = options.platform ?? "linux";
    const world: World = {
      platform,
      journal: this.#journal,
      answers: this.answers,
      nextId: () => ++ids,
      requireReady: (what) => {
        if (!this.application.isReady) throw new Error(`${what} waits for ready.`);
      },
    };
    this.storages = new MemoryStorages(world);
    const makePage = (page: ConstructorParameters<typeof MemoryPage>[2]) =>
      new MemoryPage(world, this.storages.own(page.storage), page);
    this.windows = new MemoryWindows(world, makePage);
    this.views = new MemoryViews(world, makePage);
    this.application = new MemoryApplication(world, this.windows, {
      version: "2.4.0",
      isPackaged: true,
      arch: "x64",
      appDir: "/app",
      resourcesDir: "/app/resources",
      downloadsDir: "/home/user/Downloads",
      userDataDir: "/home/user/.config/Pellowmarsh",
      preferredLanguages: ["en-US"],
      engineLocale: "en-US",
      systemVersion: "",
      isInApplicationsFolder: true,
      ...options,
      platform,
    });
    this.instance = new MemoryInstance(world, this.application.whenReady());
    this.schemes = new MemorySchemes(world, () => this.application.isReady);
    this.dialogs = new MemoryDialogs(world);
    this.menus = new MemoryMenus(world);
    this.trays = new MemoryTrays(world);
    this.fileManager = new MemoryFileManager(world);
    this.theme = new MemoryTheme(world);
    this.encryption = new MemoryEncryption(world);
    this.updater = new MemoryUpdater(world, this.windows, this.application);
    if (options.isReady !== false) this.application.becomeReady();
  }

  /** Every command of the application, in order. */
  get record(): readonly Asked[] {
    return this.#journal.record;
  }

  /** What came with each command of this name. */
  asked(what: string): unknown[] {
    return this.#journal.asked(what);
  }

  /** From now on the command fails with this error. With null, it works again. */
  fail(what: string, error: Error | null): void {
    this.#journal.fail(what, error);
  }

  becomeReady(): void {
    this.application.becomeReady();
  }

  /** The user quits. Answers whether the application ended; when not, something refused. */
  async quit(): Promise<boolean> {
    this.application.quit();
    await this.application.lastQuit;
    return this.application.exitStatus !== null;
  }

  /** A page calls an operation of the bridge; a failure has exactly the message that arrives there. */
  callBridge(
    page: MemoryPage,
    operation: string,
    arguments_: readonly unknown[] = [],
    from?: SpeakingFrame,
  ): Promise<unknown> {
    return this.bridge.call(page, operation, arguments_, from);
  }

  /** A page sends a message without a reply. */
  tellBridge(page: MemoryPage, channel: string, value: Plain, from?: SpeakingFrame): void {
    this.bridge.tell(page, channel, value, from);
  }

  /** The page's end of the bridge in one of its frames, for a page script and what it exposes. */
  pageHost(page: MemoryPage, frame: MemoryFrame) {
    return pageHostFor(this.bridge, page, frame);
  }

  /** A page asks for a private address; the handler of its storage answers. */
  request(scheme: SchemeName, request: Request, storage?: MemoryStorage): Promise<Response> {
    if (!request.url.startsWith(`${scheme}:`)) throw new Error(`${request.url} is no ${scheme} address.`);
    return (storage ?? this.storages.mainStorage).answer(request);
  }
}

export function createMemoryPlatform(options?: MemoryOptions): MemoryHost {
  return new MemoryHost(options);
}
