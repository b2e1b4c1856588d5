import type { Happening } from "./events.ts";

/**
 * The native in-place updater, loaded at first use. It never downloads or installs of its own accord, and it checks the
 * digest in the feed and the platform's code signature before it installs.
 */
export interface Updater {
  /** Once, before the first check. */
  configure(options: {
    readonly requestHeaders: Readonly<Record<string, string>>;
    log(message: string): void;
  }): void;
  /** All three hold from the next check on. */
  setFeed(feed: {
    readonly base: string;
    readonly channel: "latest";
    readonly allowLowerVersion: boolean;
  }): void;
  /** "None available" is a result; no network is a failure. */
  check(): Promise<{ readonly available: boolean; readonly version: string }>;
  /** `downloaded` comes before it resolves. */
  download(): Promise<void>;
  /** The installer shows itself and starts the application again. May throw, or fail later through `failed`. */
  quitAndInstall(): void;
  /** The percentage may not be finite. */
  readonly progress: Happening<{ readonly percent: number }>;
  readonly downloaded: Happening<{ readonly version: string }>;
  readonly failed: Happening<{ readonly error: Error }>;
}
