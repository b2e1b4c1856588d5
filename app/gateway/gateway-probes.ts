import type { GatewayTelemetry } from "./gateway-telemetry.ts";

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

  async healthCheck(baseUrl: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<boolean> {
    const reply = await ask(`${baseUrl}/healthz`, timeoutMs, this.#deps.telemetry.desktopMonitoredFetch);
    return reply?.body.ok === true;
  }

  /** Whether the gateway's core is ready; its optional services may still be starting. */
  async readinessCheck(baseUrl: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<boolean> {
    let reply = await ask(`${baseUrl}/readyz/core`, timeoutMs, fetch);
    // An older gateway has no probe of its own for the core.
    if (reply?.status === 404) reply = await ask(`${baseUrl}/readyz`, timeoutMs, fetch);
    return reply?.body.core_ready === true || reply?.body.ready === true;
  }
}

interface ProbeReply {
  readonly status: number;
  /** Empty unless the gateway answered with success and an object. */
  readonly body: Readonly<Record<string, unknown>>;
}

async function ask(
  url: string,
  timeoutMs: number,
  request: (url: string, init: RequestInit) => Promise<Response>,
): Promise<ProbeReply | null> {
  const boundedMs = Math.min(PROBE_TIMEOUT_MS, Math.max(1, Math.floor(timeoutMs)));
  try {
    const response = await request(url, { signal: AbortSignal.timeout(boundedMs) });
    const body: unknown = response.ok ? await response.json() : await response.body?.cancel();
    const isObject = typeof body === "object" && body !== null;
    return { status: response.status, body: isObject ? { ...body } : {} };
  } catch {
    return null;
  }
}
