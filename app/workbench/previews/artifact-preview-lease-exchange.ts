import type { Clock } from "../../core/clock.ts";
import { recordOf } from "../../core/record.ts";
import type { ArtifactPreviewLeaseFailure } from "./artifact-preview-lease-contract.ts";

const MAX_RESPONSE_BYTES = 1024 * 1024;

/** How long each request may take, its answer included, and all that is left to do at the end. */
export const DEFAULT_REQUEST_TIMEOUT_MS = 15_000;
/** How long a request may take that goes on although nobody waits for it any more. */
const ABANDONED_REQUEST_TIMEOUT_MS = 60_000;

export interface LeaseExchangeDeps {
  readonly clock: Clock;
  readonly fetch: typeof fetch;
}

export interface LeaseRequest {
  readonly gatewayOrigin: string;
  readonly method: "POST" | "DELETE";
  /** Its parts, not yet encoded. */
  readonly path: readonly string[];
  readonly scopeId: string;
  readonly authToken: string | null;
  readonly body?: object;
}

export type LeaseAnswer =
  { readonly ok: true; readonly status: number; readonly body: unknown } | ArtifactPreviewLeaseFailure;

const PREVIEW_BROKER_UNAVAILABLE: ArtifactPreviewLeaseFailure = {
  ok: false,
  status: 503,
  code: "PREVIEW_BROKER_UNAVAILABLE",
  message: "The Desktop preview service is unavailable.",
};

export const INVALID_RESPONSE: ArtifactPreviewLeaseFailure = {
  ok: false,
  status: 502,
  code: "INVALID_RESPONSE",
  message: "The Gateway returned an invalid preview response.",
};

/** Asks the gateway about leases. Never rejects: whatever goes wrong on the way is an answer. */
export class LeaseExchange {
  readonly #deps: LeaseExchangeDeps;
  readonly #end = new AbortController();

  constructor(deps: LeaseExchangeDeps) {
    this.#deps = deps;
  }

  /** Waits for the usual time, reading included, but never past the end. */
  ask(request: LeaseRequest): Promise<LeaseAnswer> {
    return this.#within(DEFAULT_REQUEST_TIMEOUT_MS, request, this.#end.signal);
  }

  /**
   * For a request that must not be called off: the gateway may have done its work already, and somebody has to undo it. The
   * caller waits no longer than usual; `late` hears what comes after that.
   */
  askForGood(request: LeaseRequest, late: (answer: LeaseAnswer) => void): Promise<LeaseAnswer> {
    const answer = this.#within(ABANDONED_REQUEST_TIMEOUT_MS, request);
    return new Promise((resolve) => {
      let isLate = false;
      const giveUp = () => {
        isLate = true;
        stopWaiting();
        resolve(PREVIEW_BROKER_UNAVAILABLE);
      };
      const stopClock = this.#deps.clock.after(DEFAULT_REQUEST_TIMEOUT_MS, giveUp);
      const stopWaiting = () => {
        stopClock();
        this.#end.signal.removeEventListener("abort", giveUp);
      };
      this.#end.signal.addEventListener("abort", giveUp);
      answer.then((found) => {
        if (isLate) return late(found);
        stopWaiting();
        resolve(found);
      });
    });
  }

  /** For what is left to do after the end. */
  askAfterAll(request: LeaseRequest): Promise<LeaseAnswer> {
    return this.#within(DEFAULT_REQUEST_TIMEOUT_MS, request);
  }

  /** Nobody waits for an answer any more. */
  end(): void {
    this.#end.abort();
  }

  async #within(milliseconds: number, request: LeaseRequest, end?: AbortSignal): Promise<LeaseAnswer> {
    const { clock, fetch } = this.#deps;
    const limit = new AbortController();
    const stopClock = clock.after(milliseconds, () => limit.abort());
    try {
      return await send(fetch, request, end ? AbortSignal.any([limit.signal, end]) : limit.signal);
    } catch {
      return PREVIEW_BROKER_UNAVAILABLE;
    } finally {
      stopClock();
    }
  }
}

async function send(
  fetch: LeaseExchangeDeps["fetch"],
  { authToken, body, gatewayOrigin, method, path, scopeId }: LeaseRequest,
  signal: AbortSignal,
): Promise<LeaseAnswer> {
  const headers = new Headers({ "x-pellowmarsh-session-key": scopeId });
  if (method === "POST") headers.set("x-pellowmarsh-preview-working-document", "1");
  if (body) headers.set("content-type", "application/json");
  if (authToken !== null) headers.set("authorization", `Bearer ${authToken}`);
  const response = await fetch(`${gatewayOrigin}/api/v1/${path.map(encodeURIComponent).join("/")}`, {
    method,
    headers,
    body: body && JSON.stringify(body),
    credentials: "omit",
    redirect: "error",
    signal,
  });
  if (!response.ok) return refusalOf(response.status, await jsonOf(response));
  if (method === "POST") return await documentOf(response);
  await response.body?.cancel();
  return { ok: true, status: response.status, body: null };
}

async function documentOf(response: Response): Promise<LeaseAnswer> {
  const [mediaType = ""] = (response.headers.get("content-type") ?? "").split(";");
  const isJson = mediaType.trim().toLowerCase() === "application/json";
  const body = isJson ? await jsonOf(response) : await response.body?.cancel();
  return body === undefined ? INVALID_RESPONSE : { ok: true, status: response.status, body };
}

/** The gateway's own words, as far as they can be shown. */
function refusalOf(status: number, answer: unknown): ArtifactPreviewLeaseFailure {
  const { code, detail, error, message } = recordOf(answer) ?? {};
  return {
    ok: false,
    status,
    code: safeText(code),
    message: safeText(detail ?? message ?? error) || `Artifact preview request failed (${status}).`,
  };
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for.
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]+/g;

function safeText(value: unknown): string {
  return typeof value === "string" ? value.replace(CONTROL_CHARACTERS, " ").trim().slice(0, 1000) : "";
}

/** Undefined for what is too long or no JSON. */
async function jsonOf({ body, headers }: Response): Promise<unknown> {
  if (Number(headers.get("content-length")) > MAX_RESPONSE_BYTES) {
    await body?.cancel();
    return undefined;
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of body ?? []) {
    length += chunk.byteLength;
    if (length > MAX_RESPONSE_BYTES) return undefined;
    chunks.push(chunk);
  }
  try {
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(Buffer.concat(chunks)));
  } catch {
    return undefined;
  }
}
