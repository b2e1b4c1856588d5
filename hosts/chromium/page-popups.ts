import type { WindowRequest } from "../../app/platform/pages.ts";
import type { Browser, Target } from "./browser.ts";
import type { ChromiumFrame } from "./frames.ts";
import type { ChromiumPage } from "./page.ts";
import { ChromiumOffer } from "./page-offer.ts";
import { addressToShell } from "./private-addresses.ts";
import type { SentForm } from "./wire.ts";

type Wish = Omit<WindowRequest, "offer">;

/**
 * The new windows that a page asks for. When the application decides about one, the browser has made it already, and holds it.
 */
export class PagePopups {
  /** The form that the page last sent anywhere. */
  sentForm: SentForm | null = null;
  readonly #page: ChromiumPage;
  readonly #browser: Browser;
  #wish: Wish = { url: "", request: null };

  constructor(page: ChromiumPage, browser: Browser) {
    this.#page = page;
    this.#browser = browser;
  }

  asked(browserUrl: string, hasPress: boolean): void {
    this.#wish = this.#wishFor(browserUrl, hasPress);
  }

  /**
   * The user has pressed a link with a key that opens it in a new tab, or a script pretends so. The browser then opens the tab
   * without asking.
   */
  sent(frame: ChromiumFrame, browserUrl: string): void {
    const wish = this.#wishFor(browserUrl, frame.hasUserGesture);
    this.#browser.expect(frame.top.id, (popup) => this.#decide(popup, wish));
  }

  opened(popup: Target): void {
    this.#decide(popup, this.#wish);
  }

  #wishFor(browserUrl: string, hasPress: boolean): Wish {
    const form = this.sentForm?.url === browserUrl ? this.sentForm : null;
    this.sentForm = null;
    // The browser itself sends what is in the form.
    const request = form && { form: { contentType: form.contentType, body: new Uint8Array() } };
    return { url: addressToShell(browserUrl), request, hasPress };
  }

  #decide(popup: Target, wish: Wish): void {
    const page = this.#page;
    const offer = new ChromiumOffer({ ...popup, pressedAt: page.topFrame?.pressedAt });
    try {
      const answer = page.windowRule.answer?.({ ...wish, offer }) ?? "refuse";
      if (answer !== "refuse") {
        answer(offer);
        // The browser shows the popup in front of the page, where both are tabs of one window.
        if (page.place.kind === "view") page.command("Page.bringToFront");
        return;
      }
    } catch (error) {
      page.services.log(`A popup was not taken over: ${error}`);
    }
    this.#browser.refuse(popup);
  }
}
