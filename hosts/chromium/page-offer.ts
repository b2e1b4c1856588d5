import type { PageOffer } from "../../app/platform/pages.ts";
import type { Target } from "./browser.ts";

/** A popup that the browser has made and holds. */
export class ChromiumOffer implements PageOffer {
  readonly loads = true;
  readonly target: Target;

  constructor(target: Target) {
    this.target = target;
  }
}
