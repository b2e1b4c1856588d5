import type { Clock } from "../../core/clock.ts";
import type { Storages } from "../../platform/storage.ts";
import type { MonitoredFetch } from "../../telemetry/monitored-fetch.ts";

export interface ReleaseRequestsDeps {
  readonly clock: Clock;
  readonly storages: Pick<Storages, "openStorage">;
  readonly telemetry: { readonly desktopMonitoredFetch: MonitoredFetch };
}

export interface ReleaseRequest {
  readonly accept: string;
  /** For the whole exchange, the body included. */
  readonly timeoutMs: number;
  readonly firstByteOnly?: true;
}

/**
 * Sends requests to the sources of releases through the engine, which reaches whatever the user's pages reach. Nothing comes from
 * a cache, and no request tells who sends it. An encrypted address never leads on to one without encryption.
 */
export class ReleaseRequests {
  readonly #deps: ReleaseRequestsDeps;

  constructor(deps: ReleaseRequestsDeps) {
    this.#deps = deps;
  }

  async send(url: string, { accept, timeoutMs, firstByteOnly }: ReleaseRequest): Promise<Response> {
    const abort = new AbortController();
    this.#deps.clock.after(timeoutMs, () => abort.abort(new Error(`No answer in ${timeoutMs / 1000} s.`)));
    const options: RequestInit = {
      headers: {
        Accept: accept,
        // An encoded reply would tell no length.
        "Accept-Encoding": "identity",
        "Accept-Language": "*",
        "Cache-Control": "no-cache",
        "User-Agent": "Pellowmarsh-Desktop",
        ...(firstByteOnly && { Range: "bytes=0-0" }),
      },
      credentials: "omit",
      redirect: "manual",
      signal: abort.signal,
    };
    const { desktopMonitoredFetch } = this.#deps.telemetry;
    return desktopMonitoredFetch(url, options, () => this.#follow(url, options)).catch((error: Error) => {
      // The log needs the cause: the error itself only says "fetch failed".
      throw error.cause ?? error;
    });
  }

  async #follow(url: string, options: RequestInit): Promise<Response> {
    const storage = this.#deps.storages.openStorage("updates");
    let place = url;
    for (let hops = 0; hops <= MOST_HOPS; hops++) {
      if (isEncrypted(url) && !isEncrypted(place)) {
        throw new Error("The source leads on to an address without encryption.");
      }
      const answer = await storage.fetch(new Request(place, options));
      const next = answer.headers.get("location");
      if (answer.status < 300 || answer.status > 399 || next === null) return answer;
      discard(answer);
      place = new URL(next, place).href;
    }
    throw new Error("The source leads on without an end.");
  }
}

/** As many as browsers follow. */
const MOST_HOPS = 20;

const isEncrypted = (url: string) => /^https:/i.test(url);

/** The body as text; null when it is longer than that. What is left of it is not fetched. */
export async function readResponseTextWithLimit(
  response: Response,
  maxBytes: number,
): Promise<string | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  if (Number(response.headers.get("content-length")) > maxBytes) {
    discard(response);
    return null;
  }
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    // Leaving the loop cancels the body.
    if (size > maxBytes) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString("utf8");
}

/** Drops a body that is not needed. */
export function discard(response: Response): void {
  response.body?.cancel().catch(() => {});
}
