import type { Application } from "../../app/platform/application.ts";
import { refused } from "../common/asking.ts";
import { ExitNow } from "../common/exit-now.ts";
import { type ApplicationFacts, KnownApplication } from "../common/known-application.ts";
import type { Browsers } from "./browsers.ts";
import type { Desk } from "./desk.ts";
import type { ChromiumPage } from "./page.ts";
import type { ChromiumWindows } from "./windows.ts";

export interface ChromiumFacts extends ApplicationFacts {
  readonly userDataDir: string;
  readonly locale: string;
}

export interface ApplicationDeps {
  readonly windows: ChromiumWindows;
  readonly browsers: Browsers;
  readonly desk: Desk;
  readonly start: () => void;
  /** Starts another process like this one, which waits for the end of this one by itself. */
  readonly startAgain: () => void;
  /** Ends the process; a test may only take note. */
  readonly exit: (status: number) => void;
}

export class ChromiumApplication extends KnownApplication implements Application {
  readonly preferredLanguages: readonly string[];
  readonly engineLocale: string;
  readonly systemVersion = "";
  readonly isInApplicationsFolder = true;

  readonly #deps: ApplicationDeps;
  #userDataDir: string;
  #isAsking = false;
  #isQuitting = false;
  #isEnding = false;

  constructor(facts: ChromiumFacts, deps: ApplicationDeps) {
    super(facts);
    this.preferredLanguages = [facts.locale];
    this.engineLocale = facts.locale;
    this.#userDataDir = facts.userDataDir;
    this.#deps = deps;
    deps.desk.activated.listen(() => this.activated.raise());
    deps.windows.allClosed.listen(() => {
      if (this.#isEnding) return;
      if (this.#isQuitting) this.#finish();
      else this.allWindowsClosed.raise();
    });
  }

  get userDataDir(): string {
    return this.#userDataDir;
  }

  setUserDataDir(path: string): void {
    this.#userDataDir = path;
  }

  /** The browser's windows are titled by their pages. */
  setName(): void {}

  /** Does nothing: the browser always runs with a mock keychain. */
  useMockKeychain(): void {}

  /** The browser may still be starting: whatever is asked of it meanwhile waits for it, and keeps its order. */
  async whenReady(): Promise<void> {
    this.#deps.start();
    await new Promise((resolve) => setImmediate(resolve));
  }

  bringToFront(): void {}

  becomeLinkHandler(): boolean {
    return false;
  }

  quit(): void {
    if (this.#isQuitting || this.#isAsking || this.#isEnding) return;
    // A user who quits answers no open question any more, and the application may be waiting for one.
    this.#deps.desk.cancelAll();
    this.#isAsking = true;
    const isRefused = refused(this.beforeQuit, {});
    this.#isAsking = false;
    if (isRefused) return;

    this.#isQuitting = true;
    const windows = this.#deps.windows.allWindows;
    if (windows.length === 0) setImmediate(() => this.#finish());
    for (const window of windows) {
      if (window.isDestroyed) continue;
      if (!window.agreesToClose()) {
        this.#isQuitting = false;
        return;
      }
      window.destroy();
    }
  }

  startAgain(): void {
    this.#deps.startAgain();
  }

  exitNow(status: number): never {
    this.#deps.browsers.end();
    this.#deps.exit(status);
    throw new ExitNow(status);
  }

  async exitAfterEngine(status: number): Promise<never> {
    // The windows close with the browser. The application must hear nothing of that, and begin no quit.
    this.#isEnding = true;
    await this.#deps.browsers.close();
    this.#deps.exit(status);
    return new Promise(() => {});
  }

  get focusedPage(): ChromiumPage | null {
    return this.#deps.windows.focusedPage;
  }

  async #finish(): Promise<void> {
    this.willQuit.raise();
    await this.#deps.browsers.close();
    this.#deps.exit(Number(process.exitCode ?? 0));
  }
}
