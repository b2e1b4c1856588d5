import { recordOf } from "../../core/record.ts";
import type { AnnotationSelection } from "../surface/surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { activeAnnotationOverlayBinding } from "./annotation-editor-view.ts";
import {
  NATIVE_WORKBENCH_ANNOTATION_GEOMETRY_FUNCTION,
  NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION,
} from "./annotation-page-scripts.ts";
import { isActiveAnnotationRecord } from "./annotation-picker.ts";
import {
  type NativeWorkbenchAnnotationGeometry,
  parseNativeWorkbenchAnnotationGeometry,
  parseNativeWorkbenchAnnotationSelection,
} from "./native-workbench-annotation-contract.ts";

const READING_PERIOD_MS = 100;

/**
 * The element that the user has picked, from the pick to the end of its editing. The page lives on meanwhile: the editor follows
 * the element as it moves, and closes when it has gone.
 */
export class NativeWorkbenchAnnotationCandidate {
  readonly selection: AnnotationSelection;
  readonly documentGeneration: number;
  /** Keeps the element's remote object alive. */
  readonly objectGroup: string;
  readonly objectId: string;
  /** What the user has clicked: the element itself, or something inside a component. */
  readonly pickedId: string;
  readonly #record: NativeWorkbenchSurfaceRecord;
  #place: NativeWorkbenchAnnotationGeometry;
  #stopClock: (() => void) | null = null;
  #isReading = false;

  constructor(
    record: NativeWorkbenchSurfaceRecord,
    selection: AnnotationSelection,
    place: NativeWorkbenchAnnotationGeometry,
    handle: Pick<
      NativeWorkbenchAnnotationCandidate,
      "documentGeneration" | "objectGroup" | "objectId" | "pickedId"
    >,
  ) {
    this.#record = record;
    this.selection = selection;
    this.#place = place;
    this.documentGeneration = handle.documentGeneration;
    this.objectGroup = handle.objectGroup;
    this.objectId = handle.objectId;
    this.pickedId = handle.pickedId;
  }

  /** Where the element was when it was last looked at. */
  get place(): NativeWorkbenchAnnotationGeometry {
    return this.#place;
  }

  /** The surface still has it, in the document in which it was picked. */
  get isCurrent(): boolean {
    const { annotation, annotationDocumentGeneration } = this.#record;
    return annotation.candidate === this && annotationDocumentGeneration === this.documentGeneration;
  }

  /** Before the editor opens: fails unless it is the same element in the same place of the document. */
  async check(): Promise<void> {
    const found = parseNativeWorkbenchAnnotationSelection(
      await this.#read(
        NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION,
        "The selected preview element could not be inspected safely.",
      ),
    );
    const { elementPath, tagName } = this.selection;
    if (found.tagName !== tagName || found.elementPath !== elementPath) {
      throw new Error("The preview DOM changed after the element was selected.");
    }
    this.#moveTo(found);
  }

  /** Never reads twice at the same time, however long the page takes. */
  watch(): void {
    this.unwatch();
    const { annotation, manager } = this.#record;
    const tick = () => {
      this.#stopClock = manager.options.clock.after(READING_PERIOD_MS, tick);
      const isWanted = annotation.candidate === this && activeAnnotationOverlayBinding(this.#record);
      if (this.#isReading || !isWanted) return;
      this.#isReading = true;
      this.#locate()
        .then(
          () => this.#markAgain(),
          () => {
            // A read may outlive its watcher, and must not end the pick of the next element.
            if (annotation.candidate === this && this.#stopClock) annotation.cancel("selection-stale");
          },
        )
        .finally(() => {
          this.#isReading = false;
        });
    };
    this.#stopClock = manager.options.clock.after(READING_PERIOD_MS, tick);
  }

  unwatch(): void {
    this.#stopClock?.();
    this.#stopClock = null;
  }

  release(): void {
    this.unwatch();
    const { annotation, channel, contents } = this.#record;
    if (!contents.devTools.isAttached) return;
    channel.command("Runtime.releaseObjectGroup", { objectGroup: this.objectGroup }).catch(() => {});
    // The mark stays on the element even when its object has gone. A picker that is armed is not harmed by this.
    annotation.mark.hide();
  }

  /** The engine drops the mark as soon as the mouse moves in the page. */
  async #markAgain(): Promise<void> {
    const assertWatched = () => {
      if (!this.#stopClock) throw new Error("Nobody writes about the element any more.");
    };
    const { mark } = this.#record.annotation;
    await mark.show({ objectId: this.objectId }, assertWatched).catch(() => {});
  }

  async #locate(): Promise<void> {
    const value = await this.#read(
      NATIVE_WORKBENCH_ANNOTATION_GEOMETRY_FUNCTION,
      "The selected preview element geometry is unavailable.",
    );
    this.#moveTo(parseNativeWorkbenchAnnotationGeometry(value));
  }

  async #read(functionDeclaration: string, failure: string): Promise<unknown> {
    if (!this.isCurrent || !isActiveAnnotationRecord(this.#record)) {
      throw new Error("The selected preview element is stale or unavailable.");
    }
    const { objectGroup, objectId, pickedId } = this;
    const answer = recordOf(
      await this.#record.channel.command("Runtime.callFunctionOn", {
        ...{ objectId, objectGroup, functionDeclaration, arguments: [{ objectId: pickedId }] },
        ...{ awaitPromise: true, returnByValue: true, silent: true },
      }),
    );
    if (answer?.exceptionDetails !== undefined) throw new Error(failure);
    const value = recordOf(answer?.result)?.value;
    if (recordOf(value)?.ok === false) throw new Error("The selected preview element is no longer editable.");
    return value;
  }

  #moveTo(place: NativeWorkbenchAnnotationGeometry): void {
    const { annotation } = this.#record;
    if (annotation.candidate !== this) {
      throw new Error("The selected preview element changed during inspection.");
    }
    this.#place = place;
    annotation.follow();
  }
}
