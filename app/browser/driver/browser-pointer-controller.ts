import type { Clock } from "../../core/clock.ts";
import { recordOf } from "../../core/record.ts";
import type { Page } from "../../platform/pages.ts";
import { browserPointerRenderer, type CursorPayload, clearBrowserPointer } from "../page/pointer/pointer.js";
import type { BrowserPointer, BrowserPointerUpdate } from "./page-driver.ts";
import { callInPage, runPageScript } from "./page-script.ts";

const POINTER_IDLE_MS = 2000;
/** A screenshot waits until the cursor's last step has ended, so no step may take long. */
const STEP_MS = 1000;

/**
 * The agent's cursor in one page: drawn where the agent's input arrives, gone two seconds after the last. It is decoration;
 * whatever fails here changes nothing about the input.
 */
export class BrowserPointerController implements BrowserPointer {
  readonly #page: { readonly clock: Clock; readonly contents: Page };
  readonly #visible: () => boolean;
  #taskId: string | null = null;
  /** The workbench has told which task the agent has. */
  #managed = false;
  /** The agent has acted here in its present task. */
  #touched = false;
  #lastTouchedTaskId: string | null = null;
  #position: { readonly x: number; readonly y: number } | null = null;
  /** Wall-clock time; 0 when hidden. */
  #visibleUntil = 0;
  #ready = true;
  #disposed = false;
  /** Rises with every task and document: what was to be drawn before is dropped. */
  #generation = 0;
  #captures = 0;
  /** Something of the cursor may be in the page. */
  #isDrawn = false;
  #queue: Promise<void> = Promise.resolve();

  constructor(contents: Page, visible: () => boolean, clock: Clock) {
    this.#page = { clock, contents };
    this.#visible = visible;
  }

  currentPosition() {
    return this.#position;
  }

  async setTask(taskId: string | null): Promise<void> {
    const keepsTouch =
      taskId !== null && (taskId === this.#lastTouchedTaskId || (!this.#managed && this.#touched));
    const isKnown = this.#managed && taskId === this.#taskId;
    this.#managed = true;
    if (isKnown) return;
    this.#generation++;
    this.#taskId = taskId;
    this.#touched = keepsTouch;
    this.#visibleUntil = 0;
    if (keepsTouch) this.#lastTouchedTaskId = taskId;
    await this.#clear(taskId === null);
    if (keepsTouch) await this.sync();
  }

  async touch(): Promise<void> {
    if (this.#touched) return;
    this.#touched = true;
    if (this.#taskId !== null) this.#lastTouchedTaskId = this.#taskId;
    await this.sync();
  }

  update({ action, immediate, x, y }: BrowserPointerUpdate): Promise<void> {
    const hasMoved = this.#position?.x !== x || this.#position.y !== y;
    this.#position = { x, y };
    if (!this.#canShow()) this.#visibleUntil = 0;
    else if (hasMoved || (action !== "move" && action !== "scroll")) {
      this.#visibleUntil = this.#page.clock.wall() + POINTER_IDLE_MS;
    }
    return this.#draw({ x, y, action, immediate });
  }

  async sync(): Promise<void> {
    if (!this.#position && this.#isPersistent() && this.#canShow())
      await this.#enqueue(() => this.#findCentre());
    if (!this.#position || this.#timeLeft() <= 0 || !this.#canShow()) return this.#clear();
    await this.#draw({ ...this.#position, action: "idle", immediate: true });
  }

  navigationStarted(): void {
    this.#generation++;
    this.#ready = false;
    this.#visibleUntil = 0;
    void this.#clear();
  }

  documentReady(): void {
    this.#ready = true;
    void this.sync();
  }

  async pauseForScreenshot<T>(capture: () => Promise<T>): Promise<T> {
    this.#captures++;
    try {
      await this.#clear();
      return await capture();
    } finally {
      this.#captures--;
      void this.sync();
    }
  }

  dispose(): void {
    this.#disposed = true;
    this.#taskId = null;
    this.#touched = false;
    this.#lastTouchedTaskId = null;
    this.#visibleUntil = 0;
    void this.#clear();
  }

  #isPersistent(): boolean {
    return this.#taskId !== null && this.#touched;
  }

  #canShow(): boolean {
    const isPossible =
      !this.#disposed && this.#ready && this.#captures === 0 && !this.#page.contents.isDestroyed;
    return isPossible && this.#visible() && (!this.#managed || this.#isPersistent());
  }

  #timeLeft(): number {
    return this.#visibleUntil - this.#page.clock.wall();
  }

  #draw(payload: Omit<CursorPayload, "hideAfterMs">): Promise<void> {
    const generation = this.#generation;
    return this.#enqueue(() => {
      if (generation !== this.#generation) return;
      const hideAfterMs = this.#timeLeft();
      if (!this.#canShow() || hideAfterMs <= 0) return this.#wipe(false);
      this.#isDrawn = true;
      return this.#evaluate(callInPage(browserPointerRenderer, { ...payload, hideAfterMs }));
    });
  }

  #clear(fade = false): Promise<void> {
    return this.#enqueue(() => this.#wipe(fade));
  }

  async #wipe(fade: boolean): Promise<void> {
    if (!this.#isDrawn) return;
    this.#isDrawn = fade;
    await this.#evaluate(callInPage(clearBrowserPointer, fade));
  }

  /** The first motion starts in the middle of the page. */
  async #findCentre(): Promise<void> {
    if (this.#position || !this.#canShow()) return;
    const { x, y } = recordOf(await this.#evaluate("({ x: innerWidth / 2, y: innerHeight / 2 })")) ?? {};
    if (typeof x !== "number" || typeof y !== "number" || this.#position) return;
    this.#position = { x, y };
  }

  /** One step at a time, in the order of the calls. */
  #enqueue(step: () => unknown): Promise<void> {
    this.#queue = this.#queue.then(step).then(
      () => {},
      () => {},
    );
    return this.#queue;
  }

  async #evaluate(code: string): Promise<unknown> {
    if (this.#page.contents.isDestroyed) return;
    return runPageScript(this.#page, code, 1004, STEP_MS);
  }
}
