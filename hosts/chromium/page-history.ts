import { setTimeout as wait } from "node:timers/promises";
import type { PageTarget } from "./page-target.ts";
import { SessionClosed } from "./protocol.ts";

const MOST_TRIES = 50;

interface Entry {
  readonly id: number;
  readonly url: string;
}

/**
 * Where a page has been. The browser is asked anew after each step, and only its latest answer counts. News after which
 * the application looks at the history waits for that answer.
 */
export class PageHistory {
  readonly #target: PageTarget;
  #url = "";
  #entries: readonly Entry[] = [];
  #index = 0;
  #lastChange = 0;
  #tries = 0;
  #isToBeCleared = false;
  #isReading = false;
  readonly #waiting: (() => void)[] = [];

  constructor(target: PageTarget) {
    this.#target = target;
  }

  /** The document that lies this many steps ahead, or behind. */
  entry(steps: number): Entry | undefined {
    return this.#entries[this.#index + steps];
  }

  /**
   * The document to which this many steps lead. If another step is still under way, they count from where that one leads, which
   * only the browser knows.
   */
  async ahead(steps: number): Promise<Entry | undefined> {
    await new Promise<void>((resolve) => this.whenKnown(resolve));
    const { session } = await this.#target.ready;
    const now = await session.send("Page.getNavigationHistory").catch(() => null);
    return now && !this.#isToBeCleared ? now.entries[now.currentIndex + steps] : this.entry(steps);
  }

  /** The page shows another document. */
  moved(browserUrl: string): void {
    this.#url = browserUrl;
    this.#changed();
  }

  /** Acts when it is known where the page could go from here, or when it goes on. */
  whenKnown(act: () => void): void {
    if (this.#isReading) this.#waiting.push(act);
    else act();
  }

  /** The page goes on. What has waited is told first, before any news of that. */
  settle(): void {
    for (const act of this.#waiting.splice(0)) act();
  }

  /** Only the present document stays. */
  clear(): void {
    this.#entries = [];
    this.#index = 0;
    this.#isToBeCleared = true;
    this.#changed();
  }

  /**
   * The browser's answer names every address in the history, and some pages change theirs all the time. So the browser is asked
   * only one question at a time, with a pause as long as its last answer took.
   */
  async #changed(): Promise<void> {
    this.#lastChange += 1;
    this.#tries = 0;
    if (this.#isReading) return;
    this.#isReading = true;
    while (this.#tries++ < MOST_TRIES) {
      const begun = performance.now();
      // The browser says nothing while it puts an error page in place. When the page is gone, that is told in another way.
      const isKnown = await this.#read().catch((error) => error instanceof SessionClosed);
      if (isKnown) break;
      await wait(Math.max(10, performance.now() - begun));
    }
    this.#isReading = false;
    this.settle();
  }

  /** Answers whether that is the latest: a page tells of its step a moment before the browser itself knows. */
  async #read(): Promise<boolean> {
    const { session } = await this.#target.ready;
    const change = this.#lastChange;
    const isLastTry = this.#tries === MOST_TRIES;
    let history = await session.send("Page.getNavigationHistory");
    const isLatest = () => change === this.#lastChange;
    const isKnown = isLastTry || history.entries[history.currentIndex]?.url === this.#url;
    if (this.#isToBeCleared && isKnown && isLatest()) {
      this.#isToBeCleared = false;
      await session.send("Page.resetNavigationHistory");
      history = await session.send("Page.getNavigationHistory");
    }
    if (!this.#isToBeCleared) {
      this.#entries = history.entries;
      this.#index = history.currentIndex;
    }
    return isKnown && isLatest();
  }
}
