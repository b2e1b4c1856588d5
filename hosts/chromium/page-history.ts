import type { PageTarget } from "./page-target.ts";

interface Entry {
  readonly id: number;
  readonly url: string;
}

/** Where a page has been. The browser is asked anew after each step, and only its latest answer counts. */
export class PageHistory {
  readonly #target: PageTarget;
  #entries: readonly Entry[] = [];
  #index = 0;
  #lastRead = 0;
  #tellStep: (() => void) | null = null;

  constructor(target: PageTarget) {
    this.#target = target;
  }

  /** The document that lies this many steps ahead, or behind. */
  entry(steps: number): Entry | undefined {
    return this.#entries[this.#index + steps];
  }

  read(): void {
    const read = ++this.#lastRead;
    this.#target.ready
      .then(({ session }) => session.send("Page.getNavigationHistory"))
      .then(({ entries, currentIndex }) => {
        if (read !== this.#lastRead) return;
        this.#entries = entries;
        this.#index = currentIndex;
        this.settle();
      })
      .catch(() => {});
  }

  /** A step within the document. It is told when it is known whether the page can go back from there. */
  stepped(tell: () => void): void {
    this.settle();
    this.#tellStep = tell;
    this.read();
  }

  /** What the page does next must not be told before its last step. */
  settle(): void {
    const tell = this.#tellStep;
    this.#tellStep = null;
    tell?.();
  }

  /** Only the present document stays. */
  clear(): void {
    this.#entries = [];
    this.#index = 0;
    this.#target.command("Page.resetNavigationHistory");
    this.read();
  }
}
