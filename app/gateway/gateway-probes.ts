import type { Clock } from "../core/clock.ts";
import type { GatewayTelemetry } from "./gateway-telemetry.ts";

const PROBE_TIMEOUT_MS = 1000;

export interface GatewayProbesDeps {
  readonly clock: Clock;
  readonly telemetry: Pick<GatewayTelemetry, "recordMonitoredRequest">;
}

/** Asks a gateway over HTTP whether it is well. A probe never fails: whatever goes wrong is a no. */
export class GatewayProbes {
  readonly #deps: GatewayProbesDeps;

  constructor(deps: GatewayProbesDeps) {
    this.#deps = deps;
  }

  /** An ordinary request whose duration, until the answer begins, counts in the reliability record. */
  async desktopMonitoredFetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
    const { clock, telemetry } = this.#deps;
    const startedAt = clock.wall();
    try {
      return await fetch(input, init);
    } finally {
      telemetry.recordMonitoredRequest(Math.max(0, clock.wall() - startedAt));
    }
  }

  async healthCheck(baseUrl: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<boolean> {
    const request = (url: string, init: RequestInit) => this.desktopMonitoredFetch(url, init);
    const reply = await ask(`${baseUrl}/healthz`, timeoutMs, request);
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
