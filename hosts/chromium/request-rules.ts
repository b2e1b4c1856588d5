import type { Protocol } from "devtools-protocol";
import type { Headers, RequestKind, StorageRequest, StorageRules } from "../../app/platform/storage.ts";
import { CreatedSockets } from "./created-sockets.ts";
import type { ChromiumFrame } from "./frames.ts";
import type { ChromiumPage } from "./page.ts";

const KINDS: Partial<Record<Protocol.Network.ResourceType, RequestKind>> = {
  Stylesheet: "stylesheet",
  Script: "script",
  Image: "image",
  Font: "font",
  Media: "media",
  XHR: "xhr",
  Fetch: "xhr",
  EventSource: "xhr",
};

/** What the browser shows of a request before it goes out, and again when it is answered. */
type Shown = Protocol.Fetch.RequestPausedEvent;

/** One request through all its redirects. */
export interface FollowedRequest {
  readonly request: StorageRequest;
  /** The name under which the page's events tell how the request goes on. */
  readonly networkId: string | undefined;
  readonly chain: readonly string[];
  /** The user had just done something in the page when it began. */
  readonly hasUserGesture: boolean;
  status: number | null;
  mimeType: string;
}

export interface RequestRulesDeps {
  log(text: string): void;
  /** The true reason, where the browser only saw its proxy give up. */
  reasonFor(url: string, code: string): string;
}

/**
 * Asks the rules of a storage about every request, once for each hop. Most are shown by the browser before they go out. What it
 * does not show (WebSockets, resumed downloads, whatever else there may be) is noticed by the storage's proxy.
 */
export class RequestRules {
  rules: StorageRules | null = null;
  readonly sockets = new CreatedSockets();
  readonly #deps: RequestRulesDeps;
  readonly #followed = new Map<string, FollowedRequest>();
  /** The latest documents that were answered: any of them may turn out to be a download. */
  #documents: readonly FollowedRequest[] = [];
  /** How often the proxy will see a request that has been decided already. */
  readonly #allowed = new Map<string, number>();
  readonly #allowedServers = new Set<string>();
  #lastId = 0;

  constructor(deps: RequestRulesDeps) {
    this.#deps = deps;
  }

  /** The browser holds a request until this is answered. */
  async mayGo(shown: Shown, frame: ChromiumFrame | null): Promise<boolean> {
    const { requestId, redirectedRequestId = "", networkId, resourceType } = shown;
    const { url, method } = shown.request;
    const before = this.#followed.get(redirectedRequestId);
    this.#followed.delete(redirectedRequestId);
    const documentKind = frame?.parent ? "subFrame" : "mainFrame";
    const request: StorageRequest = {
      id: before?.request.id ?? ++this.#lastId,
      url,
      method,
      kind: resourceType === "Document" ? documentKind : (KINDS[resourceType] ?? "other"),
      page: frame?.page ?? null,
      frame,
    };
    const chain = [...(before?.chain ?? []), url];
    const hasUserGesture = before?.hasUserGesture ?? frame?.hasUserGesture ?? false;
    this.#followed.set(requestId, {
      ...{ request, networkId, chain, hasUserGesture },
      status: null,
      mimeType: "",
    });
    const isAllowed = await this.#judge(request);
    if (isAllowed) this.#expect(method, new URL(url));
    else if (networkId === undefined) this.#end(requestId, "ERR_BLOCKED_BY_CLIENT");
    return isAllowed;
  }

  /** Whether a server of its sender's own origin has sent this request on to another one. */
  leavesOrigin(requestId: string, sender: string): boolean {
    const { chain = [], request } = this.#followed.get(requestId) ?? {};
    const [from, to] = chain.slice(-2).map(originOf);
    if (!request || /Frame$/.test(request.kind) || to === undefined) return false;
    return from === originOf(sender) && from !== to;
  }

  /** The browser holds an answer, and takes these headers in place of its own. */
  answered(shown: Shown): Headers | undefined {
    const { requestId, responseErrorReason, responseStatusCode: status, responseHeaders } = shown;
    const followed = this.#followed.get(requestId);
    if (!followed) return undefined;
    const { request, networkId } = followed;
    // Without a `networkId`, no event will tell how the request ends.
    if (status === undefined || responseErrorReason) {
      if (networkId === undefined) this.#end(requestId, "ERR_FAILED");
      return undefined;
    }
    const headers = responseHeaders ? recordOf(responseHeaders) : null;
    followed.status = status;
    followed.mimeType = firstOf(headers, "content-type").replace(/;.*$/s, "").trim().toLowerCase();
    if (/Frame$/.test(request.kind)) this.#documents = [...this.#documents.slice(-50), followed];
    const changed = this.#try("headers", () => this.rules?.headers?.({ ...request, status, headers }));
    const isRedirect = status >= 300 && status < 400 && firstOf(headers, "location") !== "";
    if (networkId === undefined && !isRedirect) this.#end(requestId, null);
    return changed;
  }

  /** A page tells how a request has ended. */
  ended(networkId: string, code: string | null): void {
    for (const [requestId, followed] of this.#followed) {
      if (followed.networkId === networkId) this.#end(requestId, code);
    }
  }

  /** The page is gone and tells nothing more. */
  forget(page: ChromiumPage): void {
    this.sockets.forget(page);
    for (const [requestId, { request }] of this.#followed) {
      if (request.page === page) this.#end(requestId, "ERR_ABORTED");
    }
  }

  /** The request behind a document that has now become a download. */
  documentAt(url: string): FollowedRequest | undefined {
    return this.#documents.findLast(({ chain }) => chain.at(-1) === url);
  }

  /** The proxy sees a request go out. */
  async mayLeave(url: URL, method: string): Promise<boolean> {
    const key = keyOf(method, url);
    const times = this.#allowed.get(key) ?? 0;
    if (times > 1) this.#allowed.set(key, times - 1);
    else this.#allowed.delete(key);
    return times > 0 || this.mayAsk(url, method);
  }

  /** Of what goes through a tunnel the proxy sees only the server. */
  async mayTunnel(url: URL): Promise<boolean> {
    return this.#allowedServers.has(url.host) || this.mayAsk(url, "CONNECT");
  }

  /**
   * The browser may also send an encrypted WebSocket over a connection that is open already, to a server that has been allowed.
   * The proxy doesn't see that.
   */
  async mayOpenSocket(url: URL): Promise<boolean> {
    if (!this.rules?.request) return true;
    const socket = await this.sockets.take(url);
    const page = socket?.page ?? null;
    return this.#judge({
      id: ++this.#lastId,
      url: socket?.url.href ?? url.href,
      method: "GET",
      kind: "webSocket",
      page,
      frame: page?.topFrame ?? null,
    });
  }

  /** No page is known to want this request. */
  mayAsk(url: URL, method: string): Promise<boolean> {
    return this.#judge({ id: ++this.#lastId, url: url.href, method, kind: "other", page: null, frame: null });
  }

  async #judge(request: StorageRequest): Promise<boolean> {
    try {
      return (await this.rules?.request?.(request)) !== "cancel";
    } catch (error) {
      this.#deps.log(`The rule for requests: ${error}`);
      return false;
    }
  }

  /** Some of these never go out after all. That does no harm, but must not pile up. */
  #expect(method: string, url: URL): void {
    if (!this.rules?.request) return;
    if (url.protocol === "https:") return void this.#allowedServers.add(url.host);
    const key = keyOf(method, url);
    this.#allowed.set(key, (this.#allowed.get(key) ?? 0) + 1);
    const [oldest] = this.#allowed.keys();
    if (this.#allowed.size > 1000 && oldest !== undefined) this.#allowed.delete(oldest);
  }

  #end(requestId: string, code: string | null): void {
    const followed = this.#followed.get(requestId);
    if (!followed) return;
    this.#followed.delete(requestId);
    const { request, status } = followed;
    const error = code && `net::${this.#deps.reasonFor(request.url, code)}`;
    this.#try("ended", () => this.rules?.ended?.({ ...request, status: error ? null : status, error }));
  }

  /** A failure in a rule must not keep the browser waiting. */
  #try<T>(rule: string, ask: () => T): T | undefined {
    try {
      return ask();
    } catch (error) {
      this.#deps.log(`The rule "${rule}": ${error}`);
      return undefined;
    }
  }
}

function originOf(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : "";
}

function keyOf(method: string, { origin, pathname, search }: URL): string {
  return `${method} ${origin}${pathname}${search}`;
}

function recordOf(entries: readonly Protocol.Fetch.HeaderEntry[]): Headers {
  const headers = new Map<string, string[]>();
  for (const { name, value } of entries) headers.set(name, [...(headers.get(name) ?? []), value]);
  return Object.fromEntries(headers);
}

function firstOf(headers: Headers | null, name: string): string {
  const [, values = []] = Object.entries(headers ?? {}).find(([own]) => own.toLowerCase() === name) ?? [];
  return values[0] ?? "";
}
