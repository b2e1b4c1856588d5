import { randomUUID } from "node:crypto";
import type { Clock } from "../../core/clock.ts";
import type { DesktopCleanupReport } from "./cleanup-pages.ts";

const TIME_TO_LIVE_MS = 600_000;

export interface DesktopCleanupPreview {
  readonly id: string;
  readonly report: DesktopCleanupReport;
  readonly createdAt: number;
}

/** Keeps the one listing that a page may approve, once and for ten minutes. The page itself knows only its id. */
export class DesktopCleanupPreviewStore {
  readonly #clock: Clock;
  #preview: DesktopCleanupPreview | null = null;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  create(report: DesktopCleanupReport): DesktopCleanupPreview {
    if (report.outcome !== "ready") {
      throw new Error("Only a ready, selector-bound cleanup inventory can be approved.");
    }
    this.#preview = { id: randomUUID(), report, createdAt: this.#clock.wall() };
    return this.#preview;
  }

  /** A wrong id takes the listing away, too: a page that guesses gets one try. */
  consume(id: string): DesktopCleanupPreview | null {
    const preview = this.#preview;
    this.#preview = null;
    if (preview?.id !== id) return null;
    const age = this.#clock.wall() - preview.createdAt;
    return age >= 0 && age <= TIME_TO_LIVE_MS ? preview : null;
  }

  discard(id: string): boolean {
    const isHere = this.#preview?.id === id;
    if (isHere) this.#preview = null;
    return isHere;
  }

  clear(): void {
    this.#preview = null;
  }
}
