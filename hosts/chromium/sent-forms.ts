import type { Protocol } from "devtools-protocol";

type Request = Protocol.Network.Request;

/**
 * The forms that a page has sent to get its documents. Without a cache, the browser sends one again at each step back or
 * forward. Kept from that, it shows that it has no document, and forgets what was in the form.
 */
export class SentForms {
  readonly #requests = new Map<string, Request>();

  /** `navigationType` is the browser's word for what leads there. */
  isSentAgain(navigationType: string, { method }: Request): boolean {
    return method === "POST" && /^(?:history|restore)/.test(navigationType);
  }

  /** Answers what a reload has to send where the browser has nothing left but the address. */
  restored(navigationType: string, request: Request) {
    const { hasPostData, headers, method, url } = request;
    if (method !== "POST") return null;
    const known = this.#requests.get(url);
    if (hasPostData) this.#requests.set(url, request);
    else if (!known || this.isSentAgain(navigationType, request)) return null;
    else if (navigationType.startsWith("reload")) {
      const parts = known.postDataEntries?.map(({ bytes = "" }) => Buffer.from(bytes, "base64")) ?? [];
      return formRequest(Buffer.concat(parts), { ...headers, ...known.headers });
    } else this.#requests.delete(url);
    return null;
  }
}

/** What makes a form of a request that the browser holds. */
export function formRequest(body: Uint8Array, headers: Protocol.Network.Headers) {
  return {
    method: "POST",
    postData: Buffer.from(body).toString("base64"),
    headers: Object.entries(headers).map(([name, value]) => ({ name, value: String(value) })),
  };
}
