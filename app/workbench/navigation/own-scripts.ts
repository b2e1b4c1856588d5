import type { Clock } from "../../core/clock.ts";

/**
 * A script that takes longer comes over a slow line. Once it has come, it has the same time to run and to ask for the next one.
 */
const SCRIPT_MS = 1000;

/** What the scripts need to know of their document. */
interface ScriptedDocument {
  readonly documentUrl: string;
  readonly isLate: boolean;
}

/**
 * The scripts that a document still needs before its buttons do anything: those of its own site. Many of other sites never come,
 * and the page works without them.
 */
export class OwnScripts {
  readonly #clock: Clock;
  readonly #document: ScriptedDocument;
  /** The scripts on their way, also those of other sites, by request. */
  readonly #awaited = new Map<number, { readonly url: string; readonly since: number }>();
  #slowOneCameAt = Number.NEGATIVE_INFINITY;

  constructor(clock: Clock, document: ScriptedDocument) {
    this.#clock = clock;
    this.#document = document;
  }

  /** A late document may ask for scripts that wait for news. While it still lacks others, it needs what it asks for. */
  requested(id: number, url: string): void {
    const isNeeded = !this.#document.isLate || this.areMissing;
    if (isNeeded) this.#awaited.set(id, { url, since: this.#clock.monotonic() });
  }

  ended(id: number): void {
    const script = this.#awaited.get(id);
    if (!script) return;
    this.#awaited.delete(id);
    const now = this.#clock.monotonic();
    if (now - script.since > SCRIPT_MS && this.#isOwn(script.url)) this.#slowOneCameAt = now;
  }

  /** Another document comes, or the agent has waited long enough. */
  forget(): void {
    this.#awaited.clear();
    this.#slowOneCameAt = Number.NEGATIVE_INFINITY;
  }

  get areMissing(): boolean {
    const mayLeadOn = this.#clock.monotonic() - this.#slowOneCameAt < SCRIPT_MS;
    return mayLeadOn || [...this.#awaited.values()].some(({ url }) => this.#isOwn(url));
  }

  #isOwn(url: string): boolean {
    return siteOf(url) === siteOf(this.#document.documentUrl);
  }
}

/** The last two parts of the host name. So all of "co.uk" counts as one site, and then a call may wait in vain. */
function siteOf(url: string): string {
  return new URL(url).hostname.split(".").slice(-2).join(".");
}
