import type { Happening, Refusable } from "./events.ts";
import type { Page } from "./pages.ts";

/** The running application, as the operating system and the engine see it. */
export interface Application {
  /** Known before ready and fixed for the run, like the six below. In development it may be no release version. */
  readonly version: string;
  readonly isPackaged: boolean;
  /** Node's word, here so that a test can be another system. */
  readonly platform: NodeJS.Platform;
  /** Node's word, here so that a test can be another system. */
  readonly arch: string;
  readonly appDir: string;
  readonly resourcesDir: string;
  readonly downloadsDir: string;

  readonly userDataDir: string;
  /** Set once at most, before the instance lock and the first write. The lock's scope and the main storage follow it. */
  setUserDataDir(path: string): void;
  /** Called before menu and tray are made. Does not move `userDataDir`. */
  setName(name: string): void;
  /** Called before ready. On macOS the engine then leaves the Keychain alone; elsewhere nothing happens. */
  useMockKeychain(): void;
  /** Windows, storage, menus, tray, languages, power and encryption wait for it. */
  whenReady(): Promise<void>;

  /** In the user's order; may be empty. */
  readonly preferredLanguages: readonly string[];
  readonly engineLocale: string;
  /** macOS: takes the focus from other applications. Comes before a window's `focus`. Elsewhere nothing happens. */
  bringToFront(): void;
  /** Answers whether links of this scheme now come to the application. May throw. */
  becomeLinkHandler(scheme: string): boolean;

  /** A request: allowed before ready, and again after a refusal. `beforeQuit` may come before the call returns. */
  quit(): void;
  /** When this process has ended, the application starts once more, as it was started. Comes right before `exitNow`. */
  startAgain(): void;
  /** Ends the process at once: no `beforeQuit`, no `closing`, no `willQuit`. */
  exitNow(status: number): never;
  /**
   * Like `exitNow`, for the clean-up, which deletes the engine's files: the engine has written its last one when the process
   * ends, seconds later at most. Settles only when the process goes on.
   */
  exitAfterEngine(status: number): Promise<never>;

  /** Comes before every quit, whoever asked for it. */
  readonly beforeQuit: Happening<Refusable>;
  /**
   * Nobody refused, or nobody was asked because the user's session broke off (Linux). The synchronous work of all
   * listeners completes.
   */
  readonly willQuit: Happening<void>;
  /** Not during a quit. The host never quits of its own accord. */
  readonly allWindowsClosed: Happening<void>;
  /** macOS: a click in the dock. May come before ready. */
  readonly activated: Happening<void>;
  /** macOS: a link of the shell's own scheme. May come before ready. */
  readonly linkOpened: Happening<{ readonly url: string }>;
  /** GPU, utility and other processes of the engine, but not pages; "clean-exit" too. */
  readonly engineProcessGone: Happening<{ readonly type: string; readonly reason: string }>;

  /** The page that has the keyboard. */
  readonly focusedPage: Page | null;
  /** The product's version ("14.5" on macOS, not the kernel's); empty when unknown. */
  readonly systemVersion: string;
  /** True outside macOS, and when it cannot be told. */
  readonly isInApplicationsFolder: boolean;
  /**
   * How the system reaches that server: the addresses of proxies, as "http://host:port", in the order in which they are tried, and
   * null for no proxy. Never empty.
   */
  proxiesTo(url: string): Promise<readonly (string | null)[]>;
}
