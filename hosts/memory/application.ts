import { Signal } from "../../app/core/signal.ts";
import type { Application } from "../../app/platform/application.ts";
import type { Plain } from "../../app/platform/events.ts";
import type { Instance } from "../../app/platform/instance.ts";
import { refused } from "../common/asking.ts";
import { ExitNow, exitWithEngine } from "../common/exit-now.ts";
import { type ApplicationFacts, KnownApplication } from "../common/known-application.ts";
import type { MemoryPage } from "./page.ts";
import type { MemoryWindows } from "./windows.ts";
import type { World } from "./world.ts";

export interface MemoryFacts extends ApplicationFacts {
  readonly userDataDir: string;
  readonly preferredLanguages: readonly string[];
  readonly engineLocale: string;
  readonly systemVersion: string;
  readonly isInApplicationsFolder: boolean;
}

export class MemoryApplication extends KnownApplication implements Application {
  readonly preferredLanguages: readonly string[];
  readonly engineLocale: string;
  readonly systemVersion: string;
  readonly isInApplicationsFolder: boolean;

  /** 0 after a quit, the status after `exitNow`, null while the application runs. */
  exitStatus: number | null = null;
  isReady = false;
  /** The quit that is under way, or the last one. */
  lastQuit: Promise<void> = Promise.resolve();

  readonly #ready: Promise<void>;
  #resolveReady = () => {};
  readonly #world: World;
  readonly #windows: MemoryWindows;
  #userDataDir: string;
  #userDataDirIsSet = false;
  #isQuitting = false;

  constructor(world: World, windows: MemoryWindows, facts: MemoryFacts) {
    super(facts);
    this.#world = world;
    this.#windows = windows;
    this.preferredLanguages = facts.preferredLanguages;
    this.engineLocale = facts.engineLocale;
    this.systemVersion = facts.systemVersion;
    this.isInApplicationsFolder = facts.isInApplicationsFolder;
    this.#userDataDir = facts.userDataDir;
    this.#ready = new Promise((resolve) => {
      this.#resolveReady = resolve;
    });
    windows.lastClosed.listen(() => {
      if (!this.#isQuitting && this.exitStatus === null) this.allWindowsClosed.raise();
    });
  }

  get userDataDir(): string {
    return this.#userDataDir;
  }

  get focusedPage(): MemoryPage | null {
    return this.#windows.focused?.focusedPage ?? null;
  }

  setUserDataDir(path: string): void {
    this.#world.journal.note("setUserDataDir", path);
    if (this.#userDataDirIsSet) throw new Error("The user-data directory is set already.");
    this.#userDataDirIsSet = true;
    this.#userDataDir = path;
  }

  setName(name: string): void {
    this.#world.journal.note("setName", name);
  }

  useMockKeychain(): void {
    this.#world.journal.note("useMockKeychain");
    if (this.isReady) throw new Error("useMockKeychain comes before ready.");
  }

  whenReady(): Promise<void> {
    return this.#ready;
  }

  becomeReady(): void {
    this.isReady = true;
    this.#resolveReady();
  }

  bringToFront(): void {
    this.#world.journal.note("bringToFront");
  }

  becomeLinkHandler(scheme: string): boolean {
    this.#world.journal.note("becomeLinkHandler", scheme);
    return true;
  }

  quit(): void {
    this.#world.journal.note("quit");
    if (this.#isQuitting || this.exitStatus !== null) return;
    if (refused(this.beforeQuit, {})) return;
    this.#isQuitting = true;
    this.lastQuit = this.#closeAndEnd();
  }

  startAgain(): void {
    this.#world.journal.note("startAgain");
  }

  exitNow(status: number): never {
    this.#world.journal.note("exitNow", status);
    this.exitStatus ??= status;
    throw new ExitNow(status);
  }

  exitAfterEngine(status: number): Promise<never> {
    return exitWithEngine(() => this.exitNow(status));
  }

  async #closeAndEnd(): Promise<void> {
    for (const window of this.#windows.allWindows) {
      window.close();
      if (!(await window.ending)) {
        this.#isQuitting = false;
        return;
      }
    }
    this.willQuit.raise();
    this.exitStatus ??= 0;
  }
}

export class MemoryInstance implements Instance {
  readonly secondLaunch = new Signal<{ readonly commandLine: readonly string[]; readonly data: Plain }>();
  /** Another instance holds the lock. */
  isHeldElsewhere = false;

  readonly #world: World;
  readonly #whenReady: Promise<void>;

  constructor(world: World, whenReady: Promise<void>) {
    this.#world = world;
    this.#whenReady = whenReady;
  }

  requestInstanceLock(data?: Plain): boolean {
    this.#world.journal.note("requestInstanceLock", structuredClone(data));
    return !this.isHeldElsewhere;
  }

  /** The user starts the application again. Heard once this one is ready. */
  async launchAgain(commandLine: readonly string[], data: Plain = null): Promise<void> {
    await this.#whenReady;
    this.secondLaunch.raise({ commandLine, data });
  }
}
