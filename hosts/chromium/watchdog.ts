import type { ChromiumPage } from "./page.ts";

const INTERVAL = 10_000;

/** Notices a page that no longer answers a trivial script, and one that answers again. */
export class Watchdog {
  readonly #page: ChromiumPage;
  readonly #timer = setInterval(() => this.#look(), INTERVAL).unref();
  #isWaiting = false;
  #isUnresponsive = false;

  constructor(page: ChromiumPage) {
    this.#page = page;
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  #look(): void {
    // The browser may hold back every answer until the next document has come, however slow its server is.
    if (this.#page.isWaiting || this.#page.navigations.isLeaving) return;
    if (this.#isWaiting) {
      if (this.#page.dialogs.isOpen || this.#page.isDestroyed) return;
      this.#isUnresponsive = true;
      this.#page.unresponsive.raise();
      return;
    }
    this.#isWaiting = true;
    const answered = () => {
      this.#isWaiting = false;
      if (!this.#isUnresponsive) return;
      this.#isUnresponsive = false;
      this.#page.responsive.raise();
    };
    // A failure is an answer too.
    this.#page.target.ready
      .then(({ session }) => session.send("Runtime.evaluate", { expression: "0" }))
      .then(answered, answered);
  }
}
