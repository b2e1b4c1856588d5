import type { Protocol } from "devtools-protocol";
import type { PopupRequest } from "../../app/platform/pages.ts";
import { refused } from "../common/asking.ts";
import type { ChromiumFrame } from "./frames.ts";
import type { ChromiumPage } from "./page.ts";
import { addressToBrowser, addressToShell } from "./private-addresses.ts";
import { formRequest } from "./sent-forms.ts";

/** The browser holds the request for such a document until the host has answered. */
const HELD = /^(https?|file):/i;
const OWN_SCHEME = /^pellowmarsh-[a-z]+:/i;

interface OwnLoad {
  readonly url: string;
  /** What is to be sent there. */
  form: PopupRequest["form"];
}

/**
 * Asks the application about each document that a page wants to load, and knows whether a page that is about to be left
 * goes somewhere or is being closed.
 */
export class NavigationGuard {
  readonly #page: ChromiumPage;
  /** Addresses that the application itself is loading: nobody is asked about them. */
  readonly #ownLoads = new Set<OwnLoad>();
  /** Whether the page may leave for the navigation that has just begun; null when none has. */
  #mayLeave: boolean | null = null;
  #isRequested = false;
  /** Whether the page goes on by itself, without the user or the application. */
  isByItself = false;
  #next: { readonly frame: ChromiumFrame; readonly url: string } | null = null;
  #initiator: ChromiumFrame | null = null;
  /** The frames of other sites, by the session in which the browser speaks of what they do. */
  readonly #foreign = new Map<string | undefined, string>();

  constructor(page: ChromiumPage) {
    this.#page = page;
  }

  async ownLoad<T>(
    browserUrl: string,
    load: () => Promise<T>,
    form: PopupRequest["form"] = undefined,
  ): Promise<T> {
    const own: OwnLoad = { url: withoutFragment(browserUrl), form };
    this.#ownLoads.add(own);
    try {
      return await load();
    } finally {
      this.#ownLoads.delete(own);
    }
  }

  /** The browser is about to request a document. */
  mayLoad(frame: ChromiumFrame, browserUrl: string, isRedirect: boolean): boolean {
    const url = withoutFragment(browserUrl);
    if (!isRedirect && !frame.parent && [...this.#ownLoads].some((own) => own.url === url)) return true;
    return this.#ask(frame, addressToShell(browserUrl), isRedirect, isRedirect ? null : this.#initiator);
  }

  /** The host can only tell the browser to get a document. On its way, that request becomes the one that sends the form. */
  formFor({ url, headers }: Protocol.Network.Request) {
    const own = [...this.#ownLoads].find((load) => load.form && load.url === withoutFragment(url));
    if (!own?.form) return null;
    const { contentType, body } = own.form;
    own.form = undefined;
    const { Referer: referrer } = headers;
    const all = {
      ...headers,
      "Content-Type": contentType,
      Origin: referrer ? new URL(referrer).origin : "null",
    };
    return formRequest(body, all);
  }

  hasOwnSession(sessionId: string, frameId: string): void {
    this.#foreign.set(sessionId, frameId);
  }

  /** A page wants to send a frame somewhere. What the browser would not hold is decided here. */
  requested(frame: ChromiumFrame, url: string, sessionId: string | undefined): void {
    const foreign = this.#page.services.frames.find(this.#foreign.get(sessionId));
    const initiator = foreign && !frame.isIn(foreign) ? foreign : frame;
    this.#initiator = initiator;
    let mayLeave = true;
    // An empty window has no address at first.
    if (url !== "" && !HELD.test(url) && !/^(about|javascript):/i.test(url)) {
      mayLeave = this.#ask(frame, url, false, initiator);
      if (OWN_SCHEME.test(url)) {
        // If this load began now, the navigation that is still under way would cancel it.
        this.#next = mayLeave ? { frame, url: addressToBrowser(url) } : null;
        mayLeave = false;
      }
    }
    if (frame.parent) return;
    this.#mayLeave = mayLeave;
    this.#isRequested = true;
  }

  /** A page wants to show a document of its own, which its script holds back. */
  made(frame: ChromiumFrame, url: string): void {
    if (!this.#ask(frame, addressToShell(url), false, frame)) return;
    this.#next = { frame, url };
    this.#loadNext(frame);
  }

  started(frame: ChromiumFrame): void {
    if (frame.parent) return;
    if (!this.#isRequested) this.#mayLeave = true;
    this.isByItself = this.#isRequested && !frame.hasUserGesture;
    this.#isRequested = false;
  }

  /** The navigation has ended one way or the other. */
  settled(frame: ChromiumFrame): void {
    this.#loadNext(frame);
    if (frame.parent) return;
    this.#mayLeave = null;
    this.#isRequested = false;
  }

  /** The page is about to be left: answers whether it may, or null when it is not a navigation but the end. */
  leaving(): boolean | null {
    // Of two loads of the application in quick succession, the browser announces only one.
    const mayLeave = this.#mayLeave ?? (this.#ownLoads.size > 0 || null);
    this.#mayLeave = null;
    if (mayLeave === false) {
      this.#isRequested = false;
      this.#loadNext(this.#next?.frame);
    }
    return mayLeave;
  }

  #ask(frame: ChromiumFrame, url: string, isRedirect: boolean, initiator: ChromiumFrame | null): boolean {
    const isTopFrame = !frame.parent;
    return !refused(this.#page.willNavigate, { url, frame, isTopFrame, isRedirect, initiator });
  }

  /** The browser does not know the application's schemes, so the page goes there under the other name. */
  #loadNext(frame: ChromiumFrame | undefined): void {
    if (!this.#next || this.#next.frame !== frame) return;
    const { url } = this.#next;
    this.#next = null;
    this.ownLoad(url, async () => {
      const { session } = await this.#page.target.ready;
      await session.send("Page.navigate", { url, frameId: frame.id });
    }).catch(() => {});
  }
}

function withoutFragment(url: string): string {
  const [address = ""] = url.split("#", 1);
  return URL.canParse(address) ? new URL(address).href : address;
}
