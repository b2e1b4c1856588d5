import type { ChromiumPage } from "./page.ts";
import type { HostContext } from "./page-target.ts";

/** Searches in all frames of a page. The browser's own search would say neither how much it finds nor where it is. */
export class PageSearch {
  readonly #page: ChromiumPage;
  #lastRequest = 0;
  /** The request that has begun the present search. */
  #first = 0;
  #text = "";
  /** The place of the active match among those of the whole page, from 1 on. */
  #active = 0;
  #work: Promise<unknown> = Promise.resolve();

  constructor(page: ChromiumPage) {
    this.#page = page;
    // The search goes on in the next document.
    page.loadFinished.listen(() => {
      if (this.#text) this.#look(this.#first, undefined);
    });
  }

  find(text: string, next: "forward" | "backward" | undefined): number {
    const requestId = ++this.#lastRequest;
    const isNew = !next || text !== this.#text;
    if (isNew) this.#first = requestId;
    this.#text = text;
    this.#look(requestId, isNew ? undefined : next);
    return requestId;
  }

  stop(): void {
    this.#text = "";
    this.#work = this.#work.then(() => this.#inFrames("hostStopFind()")).catch(() => {});
  }

  #look(requestId: number, next: "forward" | "backward" | undefined): void {
    const text = this.#text;
    this.#work = this.#work.then(() => this.#find(requestId, text, next)).catch(() => {});
  }

  async #find(requestId: number, text: string, next: "forward" | "backward" | undefined): Promise<void> {
    const found = text === "" ? [] : await this.#inFrames(`hostFind(${JSON.stringify(text)})`);
    const matches = found.reduce((sum, { value }) => sum + value, 0);
    const wanted = next ? this.#active + (next === "backward" ? -1 : 1) : 1;
    // After the last one comes the first.
    this.#active = matches === 0 ? 0 : ((wanted - 1 + matches) % matches) + 1;
    let before = 0;
    for (const { context, value } of found) {
      const index = this.#active - 1 - before;
      if (index >= 0 && index < value) await run(context, `hostShowMatch(${index})`);
      before += value;
    }
    this.#page.findResult.raise({ requestId, matches, activeMatch: this.#active, final: true });
  }

  async #inFrames(expression: string) {
    await this.#page.target.ready;
    return Promise.all(
      this.#page.target.contexts.map(async (context) => ({
        context,
        // A frame that goes away meanwhile has nothing to show.
        value: await run(context, expression).catch(() => 0),
      })),
    );
  }
}

async function run({ session, id }: HostContext, expression: string): Promise<number> {
  const { result } = await session.send("Runtime.evaluate", {
    expression,
    contextId: id,
    returnByValue: true,
  });
  return Number(result.value ?? 0);
}
