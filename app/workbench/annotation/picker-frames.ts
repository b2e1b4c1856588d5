import { inTime } from "../../core/clock.ts";
import { recordOf } from "../../core/record.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/** A frame that takes longer hangs, and no click gets through to it either. */
const FRAME_TIME_MS = 1000;

const LEAVE = { autoAttach: false, waitForDebuggerOnStart: false, flatten: true };
const FOLLOW = { ...LEAVE, autoAttach: true, filter: [{ type: "iframe" }] };

/**
 * The picker in frames of other sites. The engine gives each of them an inspect mode of its own, and where that is off, a click
 * presses what the user only points at. Each has a session for as long as the picker is armed; the inspect mode ends with it.
 */
export class PickerFrames {
  readonly #record: NativeWorkbenchSurfaceRecord;
  readonly #inspectMode: object;
  readonly #sessions = new Set<string>();
  readonly #arming = new Set<Promise<void>>();

  constructor(record: NativeWorkbenchSurfaceRecord, inspectMode: object) {
    this.#record = record;
    this.#inspectMode = inspectMode;
    record.contents.devTools.message.listen(({ method, parameters, sessionId }) => {
      if (sessionId !== null && !this.#sessions.has(sessionId)) return;
      const { sessionId: frame, targetInfo } = recordOf(parameters) ?? {};
      if (typeof frame !== "string") return;
      if (method === "Target.detachedFromTarget") this.#sessions.delete(frame);
      // The agent opens a session of its own to the page.
      if (method === "Target.attachedToTarget" && recordOf(targetInfo)?.type === "iframe") this.#add(frame);
    });
  }

  has(sessionId: string): boolean {
    return this.#sessions.has(sessionId);
  }

  /** Completes when no frame that is there can be pressed any more. Later ones follow by themselves. */
  async arm(): Promise<void> {
    await this.#record.channel.command("Target.setAutoAttach", FOLLOW);
    await inTime(this.#record.manager.options.clock, FRAME_TIME_MS, this.#allArmed(), () => {});
  }

  async disarm(): Promise<void> {
    await this.#record.channel.command("Target.setAutoAttach", LEAVE);
  }

  /** Also waits for frames inside others. The engine only tells of them once their parent has been asked. */
  async #allArmed(): Promise<void> {
    while (this.#arming.size > 0) await Promise.all(this.#arming);
  }

  #add(frame: string): void {
    this.#sessions.add(frame);
    const arming = this.#armFrame(frame)
      // The frame has gone, or the picker is off again.
      .catch(() => {})
      .finally(() => this.#arming.delete(arming));
    this.#arming.add(arming);
  }

  async #armFrame(frame: string): Promise<void> {
    const { devTools } = this.#record.contents;
    await devTools.send("DOM.enable", {}, frame);
    await devTools.send("Overlay.enable", {}, frame);
    await devTools.send("Overlay.setInspectMode", this.#inspectMode, frame);
    await devTools.send("Target.setAutoAttach", FOLLOW, frame);
  }
}
