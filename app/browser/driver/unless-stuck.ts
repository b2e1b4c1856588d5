import { sleep } from "../../core/clock.ts";
import type { DriverState } from "./driver-state.ts";
import { settledWithin } from "./page-script.ts";

/** How long the page must have been at rest. */
const STUCK_MS = 3000;
const CHECK_MS = 100;
/** The client also waits for frames. A page that takes longer for one is busy, and may still let the agent go on. */
const PROMPT_MS = 200;
const ANSWER_MS = 1000;
const NEXT_FRAME = "new Promise((done) => requestAnimationFrame(() => done()))";

/**
 * The automation client waits ten seconds for an element that is locked or covered. In a page that has been at rest for a while, it
 * would wait in vain, and is stopped. Once it `hasActed`, it has nothing to wait for but what the page does then.
 */
export async function unlessStuck<T>(
  { clock, page, transport }: DriverState,
  work: (signal: AbortSignal) => Promise<T>,
  hasActed: () => boolean = () => false,
): Promise<T> {
  const stuck = new AbortController();
  let isOver = false;
  const watch = async () => {
    for (let restMs = 0; restMs < STUCK_MS; ) {
      await sleep(clock, CHECK_MS);
      if (isOver || hasActed()) return;
      const askedAt = clock.monotonic();
      await settledWithin(clock, ANSWER_MS, page?.evaluate(NEXT_FRAME) ?? Promise.resolve());
      const isBusy = clock.monotonic() > askedAt + PROMPT_MS || transport?.answers.areOpen;
      if (!isBusy) restMs += CHECK_MS;
    }
    if (!hasActed()) stuck.abort(new Error("The page doesn't let anybody use this element now."));
  };
  void watch();
  try {
    return await work(stuck.signal);
  } finally {
    isOver = true;
  }
}
