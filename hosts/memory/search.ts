import type { MemoryPage } from "./page.ts";
import type { World } from "./world.ts";

/** The engine waits a moment with texts that are shorter than this: their user may still be typing. */
const LONG_ENOUGH = 4;

/** Searches in a page as the engine does. Only `answers.countMatches` tells how often a text is there. */
export class PageSearch {
  readonly #world: World;
  readonly #page: MemoryPage;
  #lastRequest = 0;
  /** The search that is on, by the id of the request that has begun it. */
  #present: { readonly id: number; readonly text: string; active: number; isAnswered: boolean } | null = null;

  constructor(world: World, page: MemoryPage) {
    this.#world = world;
    this.#page = page;
    // A new document is searched, too, as if it had been there from the start.
    page.loadFinished.listen(() => {
      if (this.#present) this.#answer(this.#present.id, 1);
    });
  }

  find(text: string, next?: "forward" | "backward"): number {
    const requestId = ++this.#lastRequest;
    if (!next) this.#present = { id: requestId, text, active: 0, isAnswered: false };
    const search = this.#present;
    if (!search) return requestId;
    // A step that comes before that moment is over gets no answer of its own: the search itself is answered at once.
    const isTooSoon = next && !search.isAnswered && text.length < LONG_ENOUGH;
    if (!isTooSoon)
      queueMicrotask(() => this.#answer(requestId, next ? search.active + (next === "forward" ? 1 : -1) : 1));
    return requestId;
  }

  stop(): void {
    this.#present = null;
  }

  #answer(requestId: number, wanted: number): void {
    const search = this.#present;
    const matches = search && this.#world.answers.countMatches(search.text, this.#page);
    // A search that another one has replaced is not answered any more.
    if (!search || matches === null || requestId < search.id) return;
    search.isAnswered = true;
    search.active = matches === 0 ? 0 : ((wanted - 1 + matches) % matches) + 1;
    this.#page.findResult.raise({ requestId, matches, activeMatch: search.active, final: true });
  }
}
