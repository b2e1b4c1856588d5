import type { Happening } from "./events.ts";

/**
 * The native in-place updater, loaded at first use. It never downloads or installs of its own accord, and what it installs has
 * the digest in the feed and the platform's code signature.
 */
export interface Updater {
  /** Once, before the first check. */
  configure(options: {
    readonly requestHeaders: Readonly<Record<string, string>>;
    log(message: string): void;
    /** Asked about every installer that was fetched on Windows. When this fails, the installer is not used. */
    verifyWindowsInstaller(path: string): Promise<void>;
  }): void;
  /** All three hold from the next check on. Never called while one runs. */
  setFeed(feed: {
    readonly base: string;
    readonly channel: "latest";
    readonly allowLowerVersion: boolean;
  }): void;
  /**
   * "None available" is a result. It fails without a network, after a minute without an answer, and where this installation
   * cannot update itself.
   */
  check(): Promise<{ readonly available: boolean; readonly version: string }>;
  /** Fetches what the last check has found, in an hour at most. `downloaded` comes before it resolves. */
  download(): Promise<void>;
  /**
   * Returns while the application lives on, for minutes perhaps. Then the `closing` of every window comes, which nobody may
   * refuse, and `beforeQuit` after that. The installer shows itself and starts the application again. May throw, or fail later
   * through `failed`; only then it may be called again.
   */
  quitAndInstall(): void;
  /** The percentage may not be finite. */
  readonly progress: Happening<{ readonly percent: number }>;
  /** The digest is right. On macOS the signature is checked only at the installation. */
  readonly downloaded: Happening<{ readonly version: string }>;
  /** Repeats what `check` and `download` fail with. May come long after `quitAndInstall`, and more than once. */
  readonly failed: Happening<{ readonly error: Error }>;
}
