import type { Protocol } from "devtools-protocol";

type Request = Protocol.Network.Request;

/**
 * The forms that a page has sent to get its documents. Without a cache, the browser sends one again at each step back or forward.
 * When the host refuses that, the browser shows that it has no document, and forgets what was in the form.
 */
export class SentForms {
  /**
   * For each address, the form that a reload would send. Null when it isn't known which of several forms that is, or what was in
   * it.
   */
  readonly #latest = new Map<string, Request | null>();
  /** The addresses that different forms were sent to. */
  readonly #shared = new Set<string>();

  /**
   * Whether the request must not go out, because it would send a form again. `navigationType` is the browser's word for what
   * leads there.
   */
  isSentAgain(navigationType: string, { hasPostData, method, url }: Request): boolean {
    if (method !== "POST") return false;
    return isStep(navigationType) || (!hasPostData && this.#latest.get(url) === null);
  }

  /** Notes the request. Answers what a reload has to send where the browser has nothing left but the address. */
  restored(navigationType: string, request: Request) {
    const { hasPostData, headers, method, url } = request;
    if (method !== "POST") return null;
    if (hasPostData) this.#note(request);
    else if (isStep(navigationType)) this.#hasLostForm(url);
    else if (navigationType.startsWith("reload")) {
      const known = this.#latest.get(url);
      if (known) return formRequest(bodyOf(known), { ...headers, ...known.headers });
    } else this.#latest.delete(url);
    return null;
  }

  #note(request: Request): void {
    const { postDataEntries, url } = request;
    const known = this.#latest.get(url);
    const isSame = known && bodyOf(known).equals(bodyOf(request));
    if (known !== undefined && !isSame) this.#shared.add(url);
    // The browser tells nobody what is in a file.
    const isWhole = postDataEntries?.every(({ bytes }) => bytes !== undefined);
    this.#latest.set(url, isWhole ? request : null);
  }

  /** A step has led to a document without its form, which may be any of several that lie at this address. */
  #hasLostForm(url: string): void {
    if (this.#shared.has(url)) this.#latest.set(url, null);
  }
}

/** Back, forward, or a page that comes back with its tab. */
function isStep(navigationType: string): boolean {
  return /^(?:history|restore)/.test(navigationType);
}

function bodyOf({ postDataEntries = [] }: Request): Buffer {
  return Buffer.concat(postDataEntries.map(({ bytes = "" }) => Buffer.from(bytes, "base64")));
}

/** The changes that turn a held request into one that sends a form. */
export function formRequest(body: Uint8Array, headers: Protocol.Network.Headers) {
  return {
    method: "POST",
    postData: Buffer.from(body).toString("base64"),
    headers: Object.entries(headers).map(([name, value]) => ({ name, value: String(value) })),
  };
}
