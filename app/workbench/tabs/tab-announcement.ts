import { sleep } from "../../core/clock.ts";
import type { SurfaceEventType } from "../surface/surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

const LOOK_MS = 50;

interface News {
  readonly type: SurfaceEventType;
  tell(): void;
}

/**
 * A tab that comes up takes the keyboard with it. So a tab that the user has not asked for waits until nobody types in the tab
 * that is shown, and the events of the new tab wait with it.
 */
export class TabAnnouncement {
  readonly #record: NativeWorkbenchSurfaceRecord;
  #held: News[] | null = null;

  constructor(record: NativeWorkbenchSurfaceRecord) {
    this.#record = record;
  }

  make(show: () => void): void {
    if (this.#interrupts) void this.#makeLater(show);
    else show();
  }

  /** Answers whether the news has to wait for the announcement. */
  holdsBack(news: News): boolean {
    if (!this.#held) return false;
    // Only the last navigation state counts, and there may be many.
    if (news.type === "navigation-state") this.#held = this.#held.filter(({ type }) => type !== news.type);
    this.#held.push(news);
    return true;
  }

  async #makeLater(show: () => void): Promise<void> {
    const { manager } = this.#record;
    this.#held = [];
    while (this.#interrupts && manager.isCurrent(this.#record)) await sleep(manager.options.clock, LOOK_MS);
    const news = this.#held;
    this.#held = null;
    if (!manager.isCurrent(this.#record)) return;
    show();
    for (const { tell } of news) tell();
  }

  get #interrupts(): boolean {
    const { contextTargetRef, isAgentsOwn, manager, openerTargetRef, userAtWork } = this.#record;
    const source = isAgentsOwn ? undefined : (openerTargetRef ?? contextTargetRef);
    return userAtWork.isBusyElsewhere && manager.activeSurface?.targetRef !== source;
  }
}
