import { WebContentsView } from "electron";
import type { Bounds } from "../../app/platform/events.ts";
import type { View, ViewOptions, Views } from "../../app/platform/views.ts";
import type { ElectronPage } from "./page.ts";
import type { Pages } from "./pages.ts";
import { ElectronOffer } from "./popups.ts";

const EMPTY: Bounds = { x: 0, y: 0, width: 0, height: 0 };

export class ElectronView implements View {
  readonly id: number;
  readonly page: ElectronPage;
  readonly native: WebContentsView;

  constructor(native: WebContentsView, page: ElectronPage) {
    this.id = page.id;
    this.page = page;
    this.native = native;
    native.setVisible(false);
    page.destroyed.listen(() => page.owner?.forget(this));
  }

  get isDestroyed(): boolean {
    return this.page.isDestroyed;
  }

  get bounds(): Bounds {
    return this.isDestroyed ? EMPTY : this.native.getBounds();
  }

  set bounds(bounds: Bounds) {
    if (!this.isDestroyed) this.native.setBounds(bounds);
  }

  get isVisible(): boolean {
    return !this.isDestroyed && this.native.getVisible();
  }

  set isVisible(isVisible: boolean) {
    if (this.isDestroyed) return;
    this.native.setVisible(isVisible);
    if (isVisible) this.page.owner?.viewShown(this);
  }

  setCornerRadius(radius: number): void {
    if (!this.isDestroyed) this.native.setBorderRadius(radius);
  }
}

export class ElectronViews implements Views {
  readonly #pages: Pages;

  constructor(pages: Pages) {
    this.#pages = pages;
  }

  createView(options: ViewOptions): ElectronView {
    const recipe = this.#pages.recipe(options, "view");
    const offer = options.offer instanceof ElectronOffer ? options.offer : null;
    const native = new WebContentsView({
      // A page that the engine has already made gets these, too. Otherwise the engine would forget those that it was made with.
      webPreferences: { ...recipe.preferences, ...offer?.limits },
      ...(offer?.contents && { webContents: offer.contents }),
    });
    if (offer) offer.taken = native.webContents;
    return new ElectronView(native, this.#pages.make(native.webContents, recipe));
  }
}
