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
  /** The address that the user is typing. */
  typed: string | null = null;
  /** Where the user has sent the tab, until the desktop says where it is. */
  sentTo: string | null = null;
  zoom = 1;
  /** Null while the user searches for nothing. */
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

  /** Whether the tab shows the start page. */
  get isEmpty(): boolean {
    const isBlank = this.page.url === "" || this.page.url === "about:blank";
    const isWaiting = this.sentTo === null && this.problem === null && !this.isAdopted;
    return this.content.kind === "web" && isBlank && isWaiting;
  }

  /** A page that is ready doesn't count as loading when only an advert in it loads. */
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
        // The page that has asked is gone.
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

  /** Hides a download until it has ended. */
  forgetDownload(downloadId: string): void {
    this.downloads = this.downloads.filter((one) => one.downloadId !== downloadId);
    this.#forgotten.add(downloadId);
  }

  #noteDownload(news: Download): void {
    const { downloadId, downloadState } = news;
    if (downloadState === "progressing" && this.#forgotten.has(downloadId)) return;
    // The user has called it off, and needs no message about that.
    if (downloadState === "cancelled") return this.forgetDownload(downloadId);
    const isKnown = this.downloads.some((one) => one.downloadId === downloadId);
    this.downloads = isKnown
      ? this.downloads.map((one) => (one.downloadId === downloadId ? news : one))
      : [...this.downloads, news];
  }

  /** Shows a problem in place of the surface, which is gone. */
  fail(problem: Problem): void {
    this.surface = "none";
    this.problem = problem;
    // The address stays, so that the user can try it again.
    this.page = { ...NOWHERE, url: this.address };
    this.sentTo = null;
    this.questions = [];
    this.search = null;
  }
}
