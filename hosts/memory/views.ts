import type { Bounds } from "../../app/platform/events.ts";
import type { PageOffer } from "../../app/platform/pages.ts";
import type { View, ViewOptions, Views } from "../../app/platform/views.ts";
import type { MemoryPage } from "./page.ts";
import type { World } from "./world.ts";

const EMPTY: Bounds = { x: 0, y: 0, width: 0, height: 0 };

export class MemoryView implements View {
  readonly id: number;
  readonly page: MemoryPage;
  readonly options: ViewOptions;
  cornerRadius = 0;

  readonly #world: World;
  #bounds = EMPTY;
  #isVisible = false;

  constructor(world: World, page: MemoryPage, options: ViewOptions) {
    this.#world = world;
    this.id = world.nextId();
    this.page = page;
    this.options = options;
    page.destroyed.listen(() => page.owner?.forget(this));
  }

  get isDestroyed(): boolean {
    return this.page.isDestroyed;
  }

  get bounds(): Bounds {
    return this.isDestroyed ? EMPTY : this.#bounds;
  }

  set bounds(bounds: Bounds) {
    if (this.isDestroyed) return;
    this.#world.journal.note("view.bounds", { view: this, bounds });
    this.#bounds = bounds;
  }

  get isVisible(): boolean {
    return this.#isVisible && !this.isDestroyed;
  }

  set isVisible(isVisible: boolean) {
    if (this.isDestroyed) return;
    this.#world.journal.note("view.isVisible", { view: this, isVisible });
    this.#isVisible = isVisible;
  }

  setCornerRadius(radius: number): void {
    if (this.isDestroyed) return;
    this.#world.journal.note("view.setCornerRadius", { view: this, radius });
    this.cornerRadius = radius;
  }
}

/** The engine's page for a popup, until a view takes it. */
export class MemoryOffer implements PageOffer {
  readonly loads: boolean;
  taken: MemoryView | null = null;

  constructor(loads: boolean) {
    this.loads = loads;
  }
}

export class MemoryViews implements Views {
  /** Every view ever made. */
  readonly allViews: MemoryView[] = [];

  readonly #world: World;
  readonly #makePage: (options: ViewOptions) => MemoryPage;

  constructor(world: World, makePage: (options: ViewOptions) => MemoryPage) {
    this.#world = world;
    this.#makePage = makePage;
  }

  createView(options: ViewOptions): MemoryView {
    this.#world.requireReady("createView");
    this.#world.journal.note("createView", options);
    const view = new MemoryView(this.#world, this.#makePage(options), options);
    this.allViews.push(view);
    if (options.offer instanceof MemoryOffer) options.offer.taken = view;
    return view;
  }
}
