import type { LoadError } from "../../app/platform/pages.ts";
import type { ChromiumFrame } from "./frames.ts";
import { codeIn, loadError } from "./load-errors.ts";

/** What the page tells the application about its loads. */
export interface NavigationNews {
  started(url: string, frame: ChromiumFrame): void;
  committed(url: string, status: number, frame: ChromiumFrame): void;
  finished(): void;
  failed(error: LoadError, frame: ChromiumFrame): void;
  /** The true reason, where the browser only saw its proxy give up. */
  reasonFor(url: string, code: string): string;
}

interface Step {
  readonly loaderId: string;
  readonly frame: ChromiumFrame;
  readonly url: string;
  readonly ended: Promise<void>;
  readonly end: (error: LoadError | null) => void;
  state: "under way" | "committed" | "ended";
  status: number;
  isShown: boolean;
  /** Why it has failed. The browser's own page has yet to come in place of its document. */
  code?: string;
}

/** Follows each load from its start to its one end, whatever pieces of news the browser leaves out. */
export class Navigations {
  readonly #news: NavigationNews;
  readonly #steps = new Map<string, Step>();
  readonly #nextStart: { started(step: Step): void; failed(error: LoadError): void }[] = [];

  constructor(news: NavigationNews) {
    this.#news = news;
  }

  /** A server has still to answer with another document for the top frame. */
  get isLeaving(): boolean {
    const steps = [...this.#steps.values()];
    return steps.some(({ frame, state, status }) => !frame.parent && state === "under way" && status === -1);
  }

  started(loaderId: string, url: string, frame: ChromiumFrame): void {
    let end: Step["end"] = () => {};
    const ended = new Promise<void>((resolve, reject) => {
      end = (error) => (error ? reject(error) : resolve());
    });
    // Only a load of the application has a caller that waits for it.
    ended.catch(() => {});
    const step: Step = { loaderId, frame, url, ended, end, state: "under way", status: -1, isShown: false };
    this.#forgetOld();
    this.#steps.set(loaderId, step);
    this.#news.started(url, frame);
    if (!frame.parent) for (const waiting of this.#nextStart.splice(0)) waiting.started(step);
  }

  answered(loaderId: string, status: number): void {
    const step = this.#steps.get(loaderId);
    // A document that did not come over HTTP has no status.
    if (step && /^(https?|pellowmarsh-\w+):/.test(step.url)) step.status = status;
  }

  failed(loaderId: string, code: string): void {
    const step = this.#steps.get(loaderId);
    if (!step || step.state === "ended") return;
    // The failure is told when the browser's own page has come: a listener may go back at once, and that page must not come after
    // it.
    if (code !== "ERR_ABORTED" && step.state === "under way" && !step.frame.parent) step.code ??= code;
    else this.#fail(step, code);
  }

  committed(loaderId: string, frame: ChromiumFrame, failedUrl: string | null): void {
    const isTop = !frame.parent;
    const step = this.#steps.get(loaderId);
    for (const older of [...this.#steps.values()]) {
      if (older === step) break;
      // What began before in this frame, or in one that the new document has swept away, is over.
      if (!step && older.state === "under way") continue;
      if (older.frame === frame || isTop) this.failed(older.loaderId, "ERR_ABORTED");
    }
    if (failedUrl !== null) {
      if (step && step.state !== "ended") this.#fail(step, step.code ?? "ERR_FAILED");
      return;
    }
    if (step) step.state = "committed";
    this.#news.committed(frame.url, step?.status ?? -1, frame);
    // For a frame inside the page, nothing more is awaited.
    if (!isTop && step) step.state = "ended";
  }

  loaded(): void {
    this.#news.finished();
    for (const step of [...this.#steps.values()]) {
      if (step.frame.parent || step.state !== "committed") continue;
      step.state = "ended";
      step.end(null);
    }
  }

  /** The frame shows that it is loading. */
  loading(frame: ChromiumFrame): void {
    for (const step of this.#steps.values()) if (step.frame === frame) step.isShown = true;
  }

  /**
   * The frame has stopped loading; what has not ended by now has failed without a word. A load that the frame did not
   * show yet is a new one: this is the late end of the one before.
   */
  stopped(frame: ChromiumFrame): void {
    for (const step of [...this.#steps.values()]) {
      if (step.frame === frame && step.isShown && step.state !== "ended") {
        this.#fail(step, step.code ?? "ERR_ABORTED");
      }
    }
  }

  /** Settles when the load has ended, after everybody has been told. */
  async outcome(loaderId: string, url: string, errorText: string | undefined): Promise<void> {
    const step = this.#steps.get(loaderId);
    const code = errorText && codeIn(errorText);
    if (step && code) this.failed(loaderId, code);
    if (step) return step.ended;
    if (code) throw loadError(this.#news.reasonFor(url, code), url);
  }

  /** The browser begins no second load of an address that is on its way. */
  async sameOutcome(url: string, errorText: string): Promise<void> {
    const first = [...this.#steps.values()].find(
      (step) => !step.frame.parent && step.state === "under way" && step.url === url,
    );
    if (!first) throw loadError(codeIn(errorText), url);
    await first.ended;
  }

  /** Ends like the next load of the top frame. */
  nextOutcome(): Promise<void> {
    const outcome = new Promise<void>((resolve, reject) =>
      this.#nextStart.push({ started: (step) => step.ended.then(resolve, reject), failed: reject }),
    );
    // Nobody waits for it when the command fails that was to begin the load.
    outcome.catch(() => {});
    return outcome;
  }

  /** The page is gone, or its renderer: nothing will be heard of these loads any more. */
  abandon(code: string): void {
    for (const step of this.#steps.values()) if (step.state !== "ended") this.#fail(step, code);
    for (const waiting of this.#nextStart.splice(0)) waiting.failed(loadError(code, ""));
  }

  #fail(step: Step, code: string): void {
    // When a document that has already come is broken off, the failure names the address where it is by now.
    const isOfDocument = step.state === "committed" && code !== "ERR_ABORTED";
    const url = isOfDocument ? step.frame.url : step.url;
    step.state = "ended";
    const error = loadError(this.#news.reasonFor(url, code), url);
    this.#news.failed(error, step.frame);
    step.end(error);
  }

  /** A load that has ended is kept for a while: the answer to the command that began it may still be on its way. */
  #forgetOld(): void {
    const ended = [...this.#steps.values()].filter(({ state }) => state === "ended");
    for (const { loaderId } of ended.slice(0, -20)) this.#steps.delete(loaderId);
  }
}
