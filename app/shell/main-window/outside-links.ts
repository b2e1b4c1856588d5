import type { Clock } from "../../core/clock.ts";
import type { FileManager } from "../../platform/file-manager.ts";
import type { Page } from "../../platform/pages.ts";

/** For how long after a press browsers count what a page does as the user's wish. */
const PRESS_HOLDS_MS = 5000;

/**
 * Opens links to elsewhere in the program that the user has for them; every other address is dropped in silence. What a
 * page asks for without a press of its user is dropped too, and each press opens one link: any page that the Control UI
 * embeds can ask.
 */
export class OutsideLinks {
  readonly #deps: { readonly clock: Clock; readonly fileManager: FileManager };
  #pressedAt = Number.NEGATIVE_INFINITY;

  constructor(page: Page, deps: { readonly clock: Clock; readonly fileManager: FileManager }) {
    this.#deps = deps;
    page.pressed.listen(() => {
      this.#pressedAt = deps.clock.monotonic();
    });
  }

  open(url: string): void {
    if (isLink(url)) this.#deps.fileManager.openLink(url).catch(() => {});
  }

  openAfterPress(url: string): void {
    if (!isLink(url) || this.#deps.clock.monotonic() - this.#pressedAt > PRESS_HOLDS_MS) return;
    this.#pressedAt = Number.NEGATIVE_INFINITY;
    this.open(url);
  }
}

function isLink(url: string): boolean {
  return /^(?:https?|mailto):/i.test(url);
}
