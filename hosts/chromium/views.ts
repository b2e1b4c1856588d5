import type { ViewOptions, Views } from "../../app/platform/views.ts";
import type { Browsers } from "./browsers.ts";
import { ChromiumOffer } from "./page-offer.ts";
import type { PageServices } from "./page-services.ts";
import { ChromiumStorage } from "./storage.ts";
import { ChromiumView } from "./view.ts";

export class ChromiumViews implements Views {
  readonly #services: PageServices;
  readonly #browsers: Browsers;

  constructor(services: PageServices, browsers: Browsers) {
    this.#services = services;
    this.#browsers = browsers;
  }

  createView({ offer, ...options }: ViewOptions): ChromiumView {
    const { storage } = options;
    if (!(storage instanceof ChromiumStorage))
      throw new Error("An embedded view needs a storage of its own.");
    const browser = this.#browsers.views;
    const target =
      offer instanceof ChromiumOffer
        ? Promise.resolve(offer.target)
        : storage.contextIn(browser).then((context) => browser.createPage("about:blank", context));
    return new ChromiumView({ services: this.#services, browser, target, options, storage });
  }
}
