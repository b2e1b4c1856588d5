import type { Clock } from "../core/clock.ts";

type Send = (input: string | URL | Request, init?: RequestInit) => Promise<Response>;

/** `send` sends the request. Without it, Node.js does. */
export type MonitoredFetch = (...request: [...Parameters<Send>, send?: Send]) => Promise<Response>;

/** An ordinary request whose duration, until the answer begins, counts in the reliability record. */
export function monitoredFetch(
  clock: Pick<Clock, "wall">,
  telemetry: { recordMonitoredRequest(durationMs: number): void },
): MonitoredFetch {
  return async (input, init, send = fetch) => {
    const startedAt = clock.wall();
    try {
      return await send(input, init);
    } finally {
      telemetry.recordMonitoredRequest(Math.max(0, clock.wall() - startedAt));
    }
  };
}
