import type { GoneError } from "../../app/platform/events.ts";

/** What a promise of a window, page or view rejects with when that thing has gone. */
export function goneError(what: string): GoneError {
  return Object.assign(new Error(`The ${what} is gone.`), { code: "gone" as const });
}
