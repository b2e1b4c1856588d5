import type { Browser } from "./browser.ts";
import type { HostExtension } from "./extension.ts";
import type { ChromiumPage } from "./page.ts";
import type { Session } from "./protocol.ts";

/**
 * How far the page is scrolled, and where those things begin that are at the upper edge of the view: the page itself, at 0, and
 * the elements there.
 */
const PLACE = `[
  scrollX,
  scrollY,
  0,
  ...document.elementsFromPoint(innerWidth / 2, 0).map((one) => scrollY + one.getBoundingClientRect().top),
]`;

/** What the browser does for the tab of a page and not for its documents: zoom and sound. */
export class PageTab {
  readonly #page: ChromiumPage;
  readonly #browser: Browser;
  #work: Promise<unknown> = Promise.resolve();
  #zoom = 1;
  #place: readonly number[] | null = null;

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

  /** The document is about to be loaded again. */
  notePlace(session: Session): void {
    this.#place = null;
    if (this.#zoom === 1) return;
    const question = { expression: PLACE, returnByValue: true };
    session.send("Runtime.evaluate", question).then(
      ({ result }) => {
        this.#place = result.value;
      },
      () => {},
    );
  }

  /** With a new document, the browser goes back to its own zoom. */
  keepZoom(): void {
    const { history } = this.#page;
    const place = this.#place;
    this.#place = null;
    if (this.#zoom === 1) return;
    history.whenKnown(() => {
      this.zoom = this.#zoom;
      if (place) this.#do(async () => this.#putBack(place));
    });
  }

  /**
   * After a reload, the browser takes the old distance from the beginning of the page, or of an element there, times the zoom,
   * and so scrolls to a wrong place. If the page stands anywhere else, it has scrolled there by itself.
   */
  #putBack([x = 0, y = 0, ...beginnings]: readonly number[]): void {
    const wrong = beginnings.map((beginning) => beginning + (y - beginning) * this.#zoom);
    const expression = `if (${JSON.stringify(wrong)}.some((place) => Math.abs(place - scrollY) < 1)) {
      scrollTo({ left: ${x}, top: ${y}, behavior: "instant" });
    }`;
    this.#page.command("Runtime.evaluate", { expression });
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
