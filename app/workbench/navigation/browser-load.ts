import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/** What others do to a load that the shell has begun in a tab. */
export interface BrowserNavigationOwner {
  /** As a URL parser writes it. */
  readonly url: string;
  /** The engine has begun this very navigation. */
  started: boolean;
  readonly cancelled: boolean;
  /** A server has sent it on to where no tab may go. */
  isRefused: boolean;
  /** The address may still turn out to be a file that the user saves. */
  manualDownload: boolean;
  readonly downloadAccepted: boolean;
  /** The engine has not been asked yet: the page that is there may hang. */
  readonly isHeldBack: boolean;
  /** While the load is held back, the page may go elsewhere by itself: the user wants that, or only the agent wants this load. */
  readonly givesWay: boolean;
  /** The engine has handed the response over as a download. */
  acceptDownload(): void;
  /** Another navigation takes its place, or the user stops it before it has brought a document. */
  supersede(): void;
  /** The document is there, and nobody waits for the rest: the user stops it, it has had its time, or its line is broken. */
  finish(): void;
  /** The user stays on the page. */
  cancel(): void;
}

/** One load of a tab, from its begin until somebody ends it. */
export class TabLoad implements BrowserNavigationOwner {
  readonly url: string;
  readonly generation: number;
  started = false;
  cancelled = false;
  isRefused = false;
  downloadAccepted = false;
  isHeldBack = false;
  givesWay = false;
  manualDownload: boolean;
  /** Settles only when somebody ends the load before the engine does. */
  readonly ended: Promise<void>;
  readonly accepted: Promise<void>;

  readonly #record: NativeWorkbenchSurfaceRecord;
  readonly #ways: { readonly superseded: Error; readonly cancelled: Error; restore(): void };
  #finish = () => {};
  #fail = (_error: Error) => {};
  #accept = () => {};

  constructor(
    record: NativeWorkbenchSurfaceRecord,
    url: string,
    manualDownload: boolean,
    ways: { readonly superseded: Error; readonly cancelled: Error; restore(): void },
  ) {
    this.#record = record;
    this.#ways = ways;
    this.url = url;
    this.generation = record.navigation.generation;
    this.manualDownload = manualDownload;
    this.ended = new Promise((resolve, reject) => {
      this.#finish = resolve;
      this.#fail = reject;
    });
    // The engine may have ended the load first.
    this.ended.catch(() => {});
    this.accepted = new Promise((resolve) => {
      this.#accept = resolve;
    });
  }

  /** No newer navigation has begun in the tab, and it is still there. */
  get isCurrent(): boolean {
    const { contents, crashed, disposed, navigation } = this.#record;
    return !disposed && !crashed && !contents.isDestroyed && navigation.generation === this.generation;
  }

  acceptDownload(): void {
    this.downloadAccepted = true;
    this.manualDownload = false;
    this.#accept();
  }

  supersede(): void {
    this.fail(this.#ways.superseded);
  }

  finish(): void {
    this.manualDownload = this.isHeldBack = false;
    this.#finish();
  }

  cancel(): void {
    if (!this.isCurrent) return;
    this.cancelled = true;
    this.#ways.restore();
    this.fail(this.#ways.cancelled);
  }

  fail(error: Error): void {
    this.manualDownload = this.isHeldBack = false;
    this.#fail(error);
  }
}
