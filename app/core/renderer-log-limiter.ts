import type { RendererLogEntry } from "./desktop-renderer-log.ts";

const RECOVERY_WINDOW_MS = 60_000;
const MAX_SCOPES = 64;
const MAX_RECORDS_PER_SCOPE = 8;

function suppressed(count: number, windowMs: number, channel: string): RendererLogEntry[] {
  if (count === 0) return [];
  return [{ event: "renderer_console_suppressed", detail: { count, window_ms: windowMs, channel } }];
}

/** Lets each session log a few recovery records a minute, and no session crowd out another. */
class RendererRecoveryLogLimiter {
  #startedAt: number | null = null;
  readonly #passed = new Map<string, number>();
  #suppressed = 0;

  accept(entry: RendererLogEntry, now: number): RendererLogEntry[] {
    const output: RendererLogEntry[] = [];
    const start = this.#startedAt;
    if (start === null || now - start >= RECOVERY_WINDOW_MS || now < start) {
      output.push(...this.flush());
      this.#startedAt = now;
      this.#passed.clear();
    }
    const hash = entry.detail.session_key_sha256;
    const scope = typeof hash === "string" ? hash : "global";
    const count = this.#passed.get(scope);
    if (count === undefined ? this.#passed.size >= MAX_SCOPES : count >= MAX_RECORDS_PER_SCOPE) {
      this.#suppressed += 1;
      return output;
    }
    this.#passed.set(scope, (count ?? 0) + 1);
    return [...output, entry];
  }

  flush(): RendererLogEntry[] {
    const summary = suppressed(this.#suppressed, RECOVERY_WINDOW_MS, "session_recovery");
    this.#suppressed = 0;
    return summary;
  }
}

/** Bounds what one window's page can write: every record is a blocking write. */
export class RendererConsoleLogLimiter {
  readonly #maxEntries: number;
  readonly #windowMs: number;
  readonly #recovery = new RendererRecoveryLogLimiter();
  #startedAt: number | null = null;
  #passed = 0;
  #suppressed = 0;

  constructor(maxEntries = 10, windowMs = 60_000) {
    this.#maxEntries = Math.max(1, maxEntries);
    this.#windowMs = Math.max(1, windowMs);
  }

  /** Answers what is to be written now, in order. */
  accept(entry: RendererLogEntry, now: number): RendererLogEntry[] {
    if (entry.event === "session_recovery") return this.#recovery.accept(entry, now);
    const output: RendererLogEntry[] = [];
    if (this.#startedAt === null || now - this.#startedAt >= this.#windowMs) {
      output.push(...this.#takeSummary());
      this.#startedAt = now;
      this.#passed = 0;
    }
    if (this.#passed >= this.#maxEntries) {
      this.#suppressed += 1;
      return output;
    }
    this.#passed += 1;
    return [...output, entry];
  }

  /** What was held back and not yet told. */
  flush(): RendererLogEntry[] {
    return [...this.#takeSummary(), ...this.#recovery.flush()];
  }

  #takeSummary(): RendererLogEntry[] {
    const summary = suppressed(this.#suppressed, this.#windowMs, "renderer_console");
    this.#suppressed = 0;
    return summary;
  }
}
