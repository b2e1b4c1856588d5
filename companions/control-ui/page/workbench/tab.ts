import { type Notice, noticeOf } from "./notices.ts";
import type { Preview } from "./preview.ts";
import type { Download, PageState, Question, SurfaceEvent } from "./surface-events.ts";

/** Web pages come from outside, artifacts from memory, previews from the gateway. */
export type Content =
  | { readonly kind: "web" }
  | { readonly kind: "artifact"; readonly name: string; readonly html: string }
  | { readonly kind: "preview"; readonly preview: Preview };

/** Why there is no page in a tab. */
export interface Problem {
  readonly title: string;
  readonly text: string;
  readonly code?: string;
}

export interface Search {
  readonly query: string;
  /** Unknown until the page has been looked through. */
  readonly matches?: number;
  readonly current?: number;
}

const NOWHERE: PageState = {
  url: "",
  title: "",
  loading: false,
  navigationError: null,
  pageState: "loading",
  canGoBack: false,
  canGoForward: false,
  targetRef: "",
};

/** A tab as the desktop tells of it. It is there before its surface, and stays when that has failed. */
export class Tab {
  readonly id: string;
  content: Content;
  /** The conversation that it belongs to. */
  readonly session: string;
  surface: "none" | "coming" | "there" = "none";
  /** Opened by a page or the agent, which may write into it: a receipt to print, for example, has no address. */
  isAdopted = false;
  isClosing = false;
  isLeasing = false;
  page: PageState;
  /** An address on which the user is still at work. */
  typed: string | null = null;
  /** Where the user has sent the tab, until the desktop says where it is. */
  sentTo: string | null = null;
  zoom = 1;
  /** Null while nobody looks for anything. */
  search: Search | null = null;
  /** The oldest first. */
  questions: readonly Question[] = [];
  downloads: readonly Download[] = [];
  readonly #forgotten = new Set<string>();
  notice: Notice | null = null;
  problem: Problem | null = null;

  constructor(id: string, content: Content, session: string, page: Partial<PageState> = {}) {
    this.id = id;
    this.content = content;
    this.session = session;
    this.page = { ...NOWHERE, ...page };
  }

  /** A place to begin from. */
  get isEmpty(): boolean {
    const isBlank = this.page.url === "" || this.page.url === "about:blank";
    const isWaiting = this.sentTo === null && this.problem === null && !this.isAdopted;
    return this.content.kind === "web" && isBlank && isWaiting;
  }

  /** An advert that moves on in a page that is there says nothing about the page. */
  get isLoading(): boolean {
    const { loading, pageState } = this.page;
    return this.surface === "coming" || this.sentTo !== null || (loading && pageState !== "ready");
  }

  get address(): string {
    const { url } = this.page;
    return this.sentTo ?? (url === "about:blank" ? "" : url);
  }

  hear(event: SurfaceEvent): void {
    switch (event.type) {
      case "loading":
        // Whoever asked has gone.
        this.questions = [];
        this.notice = null;
        break;
      case "navigation-state":
        if (event.detail.url !== "about:blank") this.sentTo = null;
        this.page = event.detail;
        break;
      case "find-state": {
        const { findActiveMatch: current, findMatches: matches, findQuery: query, zoomFactor } = event.detail;
        this.zoom = zoomFactor;
        if (query === this.search?.query && matches !== undefined) this.search = { query, matches, current };
        break;
      }
      case "permission-request":
        this.questions = [...this.questions, event.detail];
        break;
      case "download-state":
        this.#noteDownload(event.detail);
        break;
      case "blocked-action":
      case "missing-resource":
        this.notice = noticeOf(event) ?? this.notice;
        break;
      case "error":
        this.fail({ title: "This could not be shown", text: event.detail.message });
        break;
      case "crashed":
        this.fail({
          title: "This page has crashed",
          text: "The other pages go on.",
          code: event.detail.reason,
        });
        break;
      case "unresponsive":
        this.fail({ title: "This page did not answer any more", text: "It was closed." });
        break;
    }
  }

  /** Takes it out of sight until there is more to say of it than how far it has come. */
  forgetDownload(downloadId: string): void {
    this.downloads = this.downloads.filter((one) => one.downloadId !== downloadId);
    this.#forgotten.add(downloadId);
  }

  #noteDownload(news: Download): void {
    const { downloadId, downloadState } = news;
    if (downloadState === "progressing" && this.#forgotten.has(downloadId)) return;
    // Whoever has called it off needs no word about it.
    if (downloadState === "cancelled") return this.forgetDownload(downloadId);
    const isKnown = this.downloads.some((one) => one.downloadId === downloadId);
    this.downloads = isKnown
      ? this.downloads.map((one) => (one.downloadId === downloadId ? news : one))
      : [...this.downloads, news];
  }

  /** There is no surface now. */
  fail(problem: Problem): void {
    this.surface = "none";
    this.problem = problem;
    // Where it was, or was to go, is where it can be tried again.
    this.page = { ...NOWHERE, url: this.address };
    this.sentTo = null;
    this.questions = [];
    this.search = null;
  }
}
