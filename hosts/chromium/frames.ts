import type { Frame } from "../../app/platform/pages.ts";
import type { ChromiumPage } from "./page.ts";
import { addressToShell } from "./private-addresses.ts";

/** One frame of a page. The browser reports every change, so that all of it can be read live. */
export class ChromiumFrame implements Frame {
  readonly treeId: number;
  readonly id: string;
  readonly page: ChromiumPage;
  readonly parent: ChromiumFrame | null;
  isGone = false;
  /** The browser's word for the latest navigation of the frame, such as "reload". */
  navigationType = "";
  /** The browser's name for the load that has brought its document. */
  loaderId: string | undefined;
  /** When the user last did something here, in the clock of `performance`. */
  pressedAt = Number.NEGATIVE_INFINITY;
  #url = "";

  constructor(treeId: number, id: string, page: ChromiumPage, parent: ChromiumFrame | null) {
    this.treeId = treeId;
    this.id = id;
    this.page = page;
    this.parent = parent;
  }

  get url(): string {
    return this.isGone ? "" : this.#url;
  }

  get top(): ChromiumFrame {
    return this.parent?.top ?? this;
  }

  /** Whether this is the other frame, or lies inside it. */
  isIn(other: ChromiumFrame): boolean {
    return this === other || this.parent?.isIn(other) === true;
  }

  /**
   * As browsers count it: what a page does within five seconds after a press is the user's doing. A frame without a document of
   * its own is a tool of the page around it, and counts like that one.
   */
  get hasUserGesture(): boolean {
    if (performance.now() - this.pressedAt < 5000) return true;
    return /^(about:blank)?$/.test(this.#url) && this.parent?.hasUserGesture === true;
  }

  moveTo(browserUrl: string): void {
    this.#url = addressToShell(browserUrl);
  }
}

/** All frames of all pages, by the browser's ids. */
export class Frames {
  readonly #frames = new Map<string, ChromiumFrame>();
  #lastTreeId = 0;

  find(id: string | undefined): ChromiumFrame | null {
    return this.#frames.get(id ?? "") ?? null;
  }

  add(id: string, page: ChromiumPage, parent: ChromiumFrame | null): ChromiumFrame {
    const known = this.#frames.get(id);
    if (known) return known;
    const frame = new ChromiumFrame(++this.#lastTreeId, id, page, parent);
    this.#frames.set(id, frame);
    return frame;
  }

  /** What the user does in a frame also counts for those around it, and for others of the same site. */
  pressed(frame: ChromiumFrame): void {
    const origin = URL.canParse(frame.url) ? new URL(frame.url).origin : "null";
    for (const other of this.#frames.values()) {
      const isOfSite = other.page === frame.page && origin !== "null" && other.url.startsWith(`${origin}/`);
      if (isOfSite || frame.isIn(other)) other.pressedAt = performance.now();
    }
  }

  remove(frame: ChromiumFrame): void {
    frame.isGone = true;
    this.#frames.delete(frame.id);
    for (const other of [...this.#frames.values()]) if (other.parent === frame) this.remove(other);
  }
}
