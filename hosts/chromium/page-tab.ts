import type { Browser } from "./browser.ts";
import type { HostExtension } from "./extension.ts";
import type { ChromiumPage } from "./page.ts";

/** What the browser does for the tab of a page and not for its documents: zoom and sound. */
export class PageTab {
  readonly #page: ChromiumPage;
  readonly #browser: Browser;
  #work: Promise<unknown> = Promise.resolve();
  #zoom = 1;

  constructor(page: ChromiumPage, browser: Browser) {
    this.#page = page;
    this.#browser = browser;
  }

  get zoom(): number {
    return this.#zoom;
  }

  set zoom(factor: number) {
    this.#zoom = factor;
    this.#do((extension, id) => extension.zoom(id, factor));
  }

  set isMuted(isMuted: boolean) {
    this.#do((extension, id) => extension.mute(id, isMuted));
  }

  /** The browser goes back to its own factor on another origin, when it learns of the document. */
  keepZoom(): void {
    const { history } = this.#page;
    if (this.#zoom === 1) return;
    history.whenKnown(() => {
      this.zoom = this.#zoom;
    });
  }

  /** One after the other, so that the last wish holds. */
  #do(act: (extension: HostExtension, id: string) => Promise<void>): void {
    const { target, services } = this.#page;
    this.#work = this.#work
      .then(() => target.ready)
      .then(({ id }) => act(this.#browser.extension, id))
      .catch((error: Error) => this.#page.isDestroyed || services.log(`A page's tab: ${error.message}`));
  }
}
