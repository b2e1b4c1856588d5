import type { Clock } from "../core/clock.ts";

export type MonitoredFetch = (input: string | URL | Request, init?: RequestInit) => Promise<Response>;

/** An ordinary request whose duration, until the answer begins, counts in the reliability record. */
export function monitoredFetch(
  clock: Pick<Clock, "wall">,
  telemetry: { recordMonitoredRequest(durationMs: number): void },
): MonitoredFetch {
  return async (input, init) => {
    const startedAt = clock.wall();
    try {
      return await fetch(input, init);
    } finally {
      telemetry.recordMonitoredRequest(Math.max(0, clock.wall() - startedAt));
    }
  };
}
