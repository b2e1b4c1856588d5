import { setTimeout as wait } from "node:timers/promises";
import type { PageTarget } from "./page-target.ts";
import type { Session } from "./protocol.ts";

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
  #lastRead = 0;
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

  /** The page shows another document. */
  moved(browserUrl: string): void {
    this.#url = browserUrl;
    this.#read();
  }

  /** Acts when it is known where the page could go from here, or when it goes on. */
  whenKnown(act: () => void): void {
    if (this.#isReading) this.#waiting.push(act);
    else act();
  }

  /** The page goes on. Nothing of that may be told before what has waited. */
  settle(): void {
    for (const act of this.#waiting.splice(0)) act();
  }

  /** Only the present document stays. */
  clear(): void {
    this.#entries = [];
    this.#index = 0;
    this.#isToBeCleared = true;
    this.#read();
  }

  #read(): void {
    const read = ++this.#lastRead;
    this.#isReading = true;
    const isLatest = () => read === this.#lastRead;
    this.#target.ready
      .then(async ({ session }) => {
        let history = await this.#present(session, isLatest);
        if (!isLatest()) return;
        if (this.#isToBeCleared) {
          this.#isToBeCleared = false;
          await session.send("Page.resetNavigationHistory");
          history = await this.#present(session, isLatest);
          if (!isLatest()) return;
        }
        this.#entries = history.entries;
        this.#index = history.currentIndex;
      })
      // The page is gone, and its end is told in another way.
      .catch(() => {})
      .then(() => {
        if (!isLatest()) return;
        this.#isReading = false;
        this.settle();
      });
  }

  /** A page tells of its step a moment before the browser itself knows. */
  async #present(session: Session, isLatest: () => boolean) {
    for (let tries = 0; ; tries++) {
      const history = await session.send("Page.getNavigationHistory");
      const isKnown = history.entries[history.currentIndex]?.url === this.#url;
      if (isKnown || tries >= 50 || !isLatest()) return history;
      await wait(10);
    }
  }
}
