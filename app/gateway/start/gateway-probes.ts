import { recordOf } from "../../core/record.ts";
import type { GatewayTelemetry } from "../gateway-telemetry.ts";
import { type LoopbackReply, requestLoopback } from "../ownership/loopback-request.ts";

const PROBE_TIMEOUT_MS = 1000;

export interface GatewayProbesDeps {
  readonly telemetry: Pick<GatewayTelemetry, "desktopMonitoredFetch">;
}

/** Asks a gateway over HTTP whether it is well. A probe never fails: whatever goes wrong is a no. */
export class GatewayProbes {
  readonly #deps: GatewayProbesDeps;

  constructor(deps: GatewayProbesDeps) {
    this.#deps = deps;
  }

  async healthCheck(baseUrl: string, timeoutMs?: number): Promise<boolean> {
    const reply = await ask(`${baseUrl}/healthz`, timeoutMs, by(this.#deps.telemetry.desktopMonitoredFetch));
    return reply?.body.ok === true;
  }

  /** Whether the gateway's core is ready; its optional services may still be starting. */
  readinessCheck(baseUrl: string, timeoutMs?: number): Promise<boolean> {
    return isCoreReady(baseUrl, timeoutMs, by(fetch));
  }

  /** The same for a gateway that this process has started. */
  ownReadinessCheck(baseUrl: string, timeoutMs?: number): Promise<boolean> {
    return isCoreReady(baseUrl, timeoutMs, directly);
  }
}

interface ProbeReply {
  readonly status: number;
  /** Empty unless the gateway answered with success and an object. */
  readonly body: Readonly<Record<string, unknown>>;
}

type Exchange = (url: string, timeoutMs: number) => Promise<LoopbackReply>;

const isSuccess = (status: number) => status >= 200 && status <= 299;

function by(request: (url: string, init: RequestInit) => Promise<Response>): Exchange {
  return async (url, timeoutMs) => {
    const response = await request(url, { signal: AbortSignal.timeout(timeoutMs) });
    const text = response.ok ? await response.text() : await response.body?.cancel();
    return { status: response.status, text: text ?? "" };
  };
}

async function directly(url: string, timeoutMs: number): Promise<LoopbackReply> {
  const { pathname, port } = new URL(url);
  const reply = await requestLoopback(Number(port), pathname, null, timeoutMs, isSuccess);
  const isElsewhere = reply.status >= 300 && reply.status <= 399;
  return isElsewhere ? by(fetch)(url, timeoutMs) : reply;
}

async function isCoreReady(
  baseUrl: string,
  timeoutMs: number | undefined,
  exchange: Exchange,
): Promise<boolean> {
  let reply = await ask(`${baseUrl}/readyz/core`, timeoutMs, exchange);
  // An older gateway has no probe of its own for the core.
  if (reply?.status === 404) reply = await ask(`${baseUrl}/readyz`, timeoutMs, exchange);
  return reply?.body.core_ready === true || reply?.body.ready === true;
}

async function ask(
  url: string,
  timeoutMs = PROBE_TIMEOUT_MS,
  exchange: Exchange,
): Promise<ProbeReply | null> {
  try {
    const { status, text } = await exchange(
      url,
      Math.min(PROBE_TIMEOUT_MS, Math.max(1, Math.floor(timeoutMs))),
    );
    return { status, body: (isSuccess(status) && recordOf(JSON.parse(text))) || {} };
  } catch {
    return null;
  }
}
