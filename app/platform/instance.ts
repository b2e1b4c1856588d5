import type { Happening, Plain } from "./events.ts";

/** One running application for each user-data directory. */
export interface Instance {
  /**
   * Needs no event loop. There is one holder for each user-data directory. May be asked again after a refusal; each
   * refusal sends the holder one `secondLaunch`. Answers at once, unless the holder's main thread stands still: then it
   * waits up to 20 seconds, and on macOS and Linux ends the holder and takes its place.
   */
  requestInstanceLock(data?: Plain): boolean;
  /** In order, and held back until ready, because its listener opens windows. */
  readonly secondLaunch: Happening<{ readonly commandLine: readonly string[]; readonly data: Plain }>;
}
