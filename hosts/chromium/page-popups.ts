import type { PopupRequest } from "../../app/platform/pages.ts";
import type { Browser, Target } from "./browser.ts";
import type { ChromiumPage } from "./page.ts";
import { ChromiumOffer } from "./page-offer.ts";
import { addressToShell } from "./private-addresses.ts";
import type { SentForm } from "./wire.ts";

/** The new windows that a page asks for. The browser has made each when the application decides, and holds it. */
export class PagePopups {
  /** The form that the page last sent anywhere. */
  sentForm: SentForm | null = null;
  readonly #page: ChromiumPage;
  readonly #browser: Browser;
  #wish: { readonly url: string; readonly request: PopupRequest | null } = { url: "", request: null };

  constructor(page: ChromiumPage, browser: Browser) {
    this.#page = page;
    this.#browser = browser;
  }

  asked(browserUrl: string): void {
    const form = this.sentForm?.url === browserUrl ? this.sentForm : null;
    this.sentForm = null;
    // The browser sends what is in it by itself.
    const request = form && { form: { contentType: form.contentType, body: new Uint8Array() } };
    this.#wish = { url: addressToShell(browserUrl), request };
  }

  opened(popup: Target): void {
    const page = this.#page;
    const offer = new ChromiumOffer({ ...popup, pressedAt: page.topFrame?.pressedAt });
    try {
      const answer = page.windowRule.answer?.({ ...this.#wish, offer }) ?? "refuse";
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
