import type { Protocol } from "devtools-protocol";
import { lookupLikeBrowser } from "./local-names.ts";

/** What a request needs of its storage. */
export interface FetchingStorage {
  cookies(): Promise<readonly Protocol.Network.Cookie[]>;
  mayAsk(url: URL, method: string): Promise<boolean>;
}

/** Requests of the main process: Node's own fetch with a storage's cookies and rules, and with a browser's patience. */
export class NetworkFetch {
  #dispatcher: Promise<object> | null = null;

  /** Every redirect meets the rules too. */
  async send(first: Request, storage: FetchingStorage): Promise<Response> {
    const { redirect } = first;
    for (let request = first, hops = 0; ; hops++) {
      const url = new URL(request.url);
      if (!(await storage.mayAsk(url, request.method))) throw new TypeError("net::ERR_BLOCKED_BY_CLIENT");
      const again = request.body && redirect === "follow" ? request.clone() : request;
      const response = await this.#sendOnce(request, storage);
      const location = response.headers.get("location");
      if (redirect === "manual" || !REDIRECTS.includes(response.status) || location === null) return response;
      await response.body?.cancel();
      if (redirect === "error" || hops === 20) throw new TypeError("net::ERR_TOO_MANY_REDIRECTS");
      request = redirected(again, response.status, new URL(location, url));
    }
  }

  /** Sends the storage's cookies along; those of the answer are not kept. */
  async #sendOnce(request: Request, storage: FetchingStorage): Promise<Response> {
    const headers = new Headers(request.headers);
    if (request.credentials !== "omit" && !headers.has("cookie")) {
      const cookie = cookieHeader(new URL(request.url), await storage.cookies());
      if (cookie) headers.set("cookie", cookie);
    }
    this.#dispatcher ??= patientDispatcher();
    return fetch(request, { headers, redirect: "manual", ...(await this.#dispatcher) });
  }
}

const REDIRECTS = [301, 302, 303, 307, 308];

/** What a browser would ask next. Another server gets neither the password nor the cookies of the first. */
function redirected(request: Request, status: number, url: URL): Request {
  const headers = new Headers(request.headers);
  if (url.origin !== new URL(request.url).origin) {
    for (const name of ["authorization", "cookie"]) headers.delete(name);
  }
  const becomesGet = status === 303 ? request.method !== "HEAD" : status < 303 && request.method === "POST";
  if (!becomesGet) return new Request(new Request(url, request), { headers });
  for (const name of ["content-type", "content-length", "content-encoding"]) headers.delete(name);
  const { signal, credentials } = request;
  return new Request(url, { headers, signal, credentials });
}

/**
 * By default Node.js ends an answer that is silent for five minutes, while an event stream may rest as long as it likes.
 * The class that can be told so is only reached through the default dispatcher, which exists after the first use.
 */
async function patientDispatcher(): Promise<object> {
  await fetch("data:,");
  const own: unknown = Reflect.get(globalThis, Symbol.for("undici.globalDispatcher.1"));
  if (typeof own !== "object" || own === null) return {};
  const options = { bodyTimeout: 0, headersTimeout: 0, connect: { lookup: lookupLikeBrowser } };
  return { dispatcher: Reflect.construct(own.constructor, [options]) };
}

function cookieHeader(url: URL, cookies: readonly Protocol.Network.Cookie[]): string {
  return cookies
    .filter(({ domain, path, secure }) => {
      const isHost = domain.startsWith(".") ? `.${url.hostname}`.endsWith(domain) : url.hostname === domain;
      const isPath = url.pathname === path || url.pathname.startsWith(path.endsWith("/") ? path : `${path}/`);
      return isHost && isPath && (!secure || url.protocol === "https:");
    })
    .map(({ name, value }) => `${name}=${value}`)
    .join("; ");
}
