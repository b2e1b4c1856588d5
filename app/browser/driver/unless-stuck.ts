import { sleep } from "../../core/clock.ts";
import type { DriverState } from "./driver-state.ts";
import { settledWithin } from "./page-script.ts";

/** How long the page must have been at rest. */
const STUCK_MS = 3000;
const WATCH_MS = 250;
/** The client also waits for frames. A page that takes longer for one is busy, and may still let the agent go on. */
const PROMPT_MS = 200;
const ANSWER_MS = 1000;
const HAS_CHANGED = `new Promise((tell) => {
  let hasChanged = false;
  const watcher = new MutationObserver(() => { hasChanged = true; });
  // The agent's own mouse hangs beside it.
  watcher.observe(document.body, { characterData: true, childList: true, subtree: true });
  const end = () => { watcher.disconnect(); tell(hasChanged); };
  setTimeout(() => requestAnimationFrame(end), ${WATCH_MS});
})`;

/** Watches for a moment whether the page writes something, like the seconds until a button can be pressed, or hardly answers. */
export async function watchPage({ clock, page }: DriverState): Promise<"rests" | "changes" | "busy"> {
  const begunAt = clock.monotonic();
  let hasChanged = false;
  const watching = Promise.resolve(page?.evaluate<boolean>(HAS_CHANGED)).then((answer) => {
    hasChanged = answer === true;
  });
  await Promise.all([sleep(clock, WATCH_MS), settledWithin(clock, ANSWER_MS, watching)]);
  if (hasChanged) return "changes";
  return clock.monotonic() > begunAt + WATCH_MS + PROMPT_MS ? "busy" : "rests";
}

/**
 * The automation client waits ten seconds for an element that is locked or covered. In a page that has been at rest for a while, it
 * would wait in vain, and is stopped. Once it `hasBegun` to act, it has nothing to wait for but what the page does then.
 */
export async function unlessStuck<T>(
  driver: DriverState,
  work: (signal: AbortSignal) => Promise<T>,
  hasBegun: () => boolean = () => false,
): Promise<T> {
  const stuck = new AbortController();
  let isOver = false;
  const watch = async () => {
    // Most work is done before anybody has to ask.
    await sleep(driver.clock, WATCH_MS);
    for (let restMs = 0; !isOver && !hasBegun(); ) {
      if (restMs >= STUCK_MS)
        return stuck.abort(new Error("The page doesn't let anybody use this element now."));
      const seen = await watchPage(driver);
      if (seen === "changes") restMs = 0;
      else if (seen === "rests" && !driver.transport?.answers.areOpen) restMs += WATCH_MS;
    }
  };
  void watch();
  try {
    return await work(stuck.signal);
  } finally {
    isOver = true;
  }
}
