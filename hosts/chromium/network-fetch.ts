import type { Protocol } from "devtools-protocol";

/** Requests of the main process: Node's own fetch with a storage's cookies, and with a browser's patience. */
export class NetworkFetch {
  #dispatcher: Promise<object> | null = null;

  /** Sends the storage's cookies along; those of the answer are not kept. */
  async send(
    request: Request,
    cookiesOf: () => Promise<readonly Protocol.Network.Cookie[]>,
  ): Promise<Response> {
    const headers = new Headers(request.headers);
    if (request.credentials !== "omit" && !headers.has("cookie")) {
      const cookie = cookieHeader(new URL(request.url), await cookiesOf());
      if (cookie) headers.set("cookie", cookie);
    }
    this.#dispatcher ??= patientDispatcher();
    return fetch(request, { headers, ...(await this.#dispatcher) });
  }
}

/**
 * By default Node.js ends an answer that is silent for five minutes, while an event stream may rest as long as it likes.
 * The class that can be told so is only reached through the default dispatcher, which exists after the first use.
 */
async function patientDispatcher(): Promise<object> {
  await fetch("data:,");
  const own: unknown = Reflect.get(globalThis, Symbol.for("undici.globalDispatcher.1"));
  if (typeof own !== "object" || own === null) return {};
  return { dispatcher: Reflect.construct(own.constructor, [{ bodyTimeout: 0, headersTimeout: 0 }]) };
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
