import type { Clock } from "../core/clock.ts";
import { DESKTOP_SLOW_REQUEST_THRESHOLD_MS, DESKTOP_STALL_THRESHOLD_MS } from "./telemetry-words.ts";
import { boundedCount, boundedDuration } from "./value-forms.ts";

/** What one session has seen. Only the gateway knows of turns. */
export interface PerformanceSnapshot {
  readonly turn_count: number;
  readonly stalled_turn_count: number;
  readonly stall_count: number;
  readonly monitored_request_count: number;
  readonly slow_request_count: number;
  readonly foreground_duration_ms: number;
  readonly background_duration_ms: number;
}

/** Counts how a session runs: time in front of the user and behind, stalls, and requests. */
export class PerformanceAccumulator {
  readonly #clock: Pick<Clock, "wall">;
  /** When the present state began; null while nothing may be counted. */
  #since: number | null = null;
  #isForeground = false;
  #foregroundMs = 0;
  #backgroundMs = 0;
  #stallSince: number | null = null;
  #stalls = 0;
  #requests = 0;
  #slowRequests = 0;

  constructor(clock: Pick<Clock, "wall">) {
    this.#clock = clock;
  }

  /** Begins anew. */
  reset(isForeground: boolean): void {
    this.#since = this.#clock.wall();
    this.#isForeground = isForeground;
    this.#foregroundMs = 0;
    this.#backgroundMs = 0;
    this.#stallSince = null;
    this.#stalls = 0;
    this.#requests = 0;
    this.#slowRequests = 0;
  }

  /** Counts nothing until `resume`. A stall that is under way is dropped, because its end will not be seen. */
  pause(): void {
    this.#closePeriod();
    this.#since = null;
    this.#stallSince = null;
  }

  get isPaused(): boolean {
    return this.#since === null;
  }

  resume(isForeground: boolean): void {
    if (this.#since !== null) return;
    this.#since = this.#clock.wall();
    this.#isForeground = isForeground;
  }

  /** Answers whether that is new. */
  setForeground(isForeground: boolean): boolean {
    if (this.#isForeground === isForeground) return false;
    this.#closePeriod();
    this.#isForeground = isForeground;
    return true;
  }

  /** Answers whether a stall began: one that is under way goes on. */
  beginStall(): boolean {
    if (this.#stallSince !== null) return false;
    this.#stallSince = this.#clock.wall();
    return true;
  }

  /** Answers how long it was. Short ones do not count. */
  endStall(): number {
    const duration = this.#stallDuration();
    this.#stallSince = null;
    if (duration >= DESKTOP_STALL_THRESHOLD_MS) this.#stalls += 1;
    return duration;
  }

  /** Answers whether it was slow. */
  recordMonitoredRequest(durationMs: number): boolean {
    const isSlow = durationMs >= DESKTOP_SLOW_REQUEST_THRESHOLD_MS;
    this.#requests += 1;
    if (isSlow) this.#slowRequests += 1;
    return isSlow;
  }

  snapshot(): PerformanceSnapshot {
    this.#closePeriod();
    const isStalled = this.#stallDuration() >= DESKTOP_STALL_THRESHOLD_MS;
    return {
      turn_count: 0,
      stalled_turn_count: 0,
      stall_count: boundedCount(this.#stalls + (isStalled ? 1 : 0)),
      monitored_request_count: boundedCount(this.#requests),
      slow_request_count: boundedCount(this.#slowRequests),
      foreground_duration_ms: this.#foregroundMs,
      background_duration_ms: this.#backgroundMs,
    };
  }

  #stallDuration(): number {
    return this.#stallSince === null ? 0 : boundedDuration(this.#clock.wall() - this.#stallSince);
  }

  #closePeriod(): void {
    if (this.#since === null) return;
    const now = this.#clock.wall();
    const elapsed = boundedDuration(now - this.#since);
    if (this.#isForeground) this.#foregroundMs = boundedDuration(this.#foregroundMs + elapsed);
    else this.#backgroundMs = boundedDuration(this.#backgroundMs + elapsed);
    this.#since = now;
  }
}
