import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/** How the engine marks the element under the pointer, the one that is being annotated, and one that is found again. */
export const NATIVE_WORKBENCH_ANNOTATION_HIGHLIGHT_CONFIG = {
  showInfo: false,
  showAccessibilityInfo: false,
  showRulers: false,
  showExtensionLines: false,
  contentColor: { r: 25, g: 118, b: 255, a: 0.16 },
  paddingColor: { r: 25, g: 118, b: 255, a: 0.12 },
  borderColor: { r: 25, g: 118, b: 255, a: 0.95 },
  marginColor: { r: 25, g: 118, b: 255, a: 0.08 },
} as const;

const PASSING_TIME_MS = 2500;

/** The mark that the engine puts on an element of the surface; there is one at most. */
export class ElementMark {
  readonly #record: NativeWorkbenchSurfaceRecord;
  #stopClock: (() => void) | null = null;

  constructor(record: NativeWorkbenchSurfaceRecord) {
    this.#record = record;
  }

  /** The mark is on an element that was found again, and goes by itself. */
  get isPassing(): boolean {
    return this.#stopClock !== null;
  }

  /** `beforeSend` may throw to keep it back: the mark takes the place of a picker that is armed. */
  async show(
    node: { readonly objectId: string } | { readonly backendNodeId: unknown },
    beforeSend?: () => void,
  ): Promise<void> {
    const highlightConfig = NATIVE_WORKBENCH_ANNOTATION_HIGHLIGHT_CONFIG;
    await this.#record.channel.command("Overlay.highlightNode", { ...node, highlightConfig }, beforeSend);
  }

  /** The time counts from the last call: another one, which began at the same time, may have set the clock just now. */
  hideLater(): void {
    this.#stopClock?.();
    this.#stopClock = this.#record.manager.options.clock.after(PASSING_TIME_MS, () => this.hide());
  }

  async hide(): Promise<void> {
    this.#stopClock?.();
    this.#stopClock = null;
    const { channel, contents } = this.#record;
    if (contents.devTools.isAttached) await channel.command("Overlay.hideHighlight").catch(() => {});
  }
}
