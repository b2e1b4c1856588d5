/**
 * The element that the user has picked, from the pick to the end of its editing. The page lives on meanwhile: the editor follows
 * the element as it moves, and closes when it has gone.
 */
import { recordOf } from "../../core/record.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import type { AnnotationSelection } from "../surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import {
  NATIVE_WORKBENCH_ANNOTATION_GEOMETRY_FUNCTION,
  NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION,
} from "./annotation-page-scripts.ts";
import { isActiveAnnotationRecord } from "./annotation-picker.ts";
import {
  type AnnotationRect,
  type NativeWorkbenchAnnotationGeometry,
  parseNativeWorkbenchAnnotationGeometry,
  parseNativeWorkbenchAnnotationSelection,
} from "./native-workbench-annotation-contract.ts";

const READING_PERIOD_MS = 100;

export interface NativeWorkbenchAnnotationCandidate {
  /** As the Control UI got it, but with the element's present place. */
  selection: AnnotationSelection;
  viewportWidth: number;
  viewportHeight: number;
  readonly documentGeneration: number;
  /** Keeps the element's remote object alive. */
  readonly objectGroup: string;
  readonly objectId: string;
  geometryTimer: (() => void) | null;
  geometryRefreshPending: boolean;
}

export function clearAnnotationCandidate(record: NativeWorkbenchSurfaceRecord): void {
  const { annotationCandidate: candidate, contents } = record;
  record.annotationCandidate = null;
  if (!candidate) return;
  stopAnnotationGeometryWatcher(candidate);
  if (!contents.devTools.isAttached) return;
  const { objectGroup } = candidate;
  record.channel.command("Runtime.releaseObjectGroup", { objectGroup }).catch(() => {});
  // The mark stays on the element even when its object has gone. A picker that is armed is not harmed by this.
  record.channel.command("Overlay.hideHighlight").catch(() => {});
}

/** Before the editor opens: fails unless it is the same element in the same place of the document. */
export async function refreshAnnotationCandidateIntegrity(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  candidate: NativeWorkbenchAnnotationCandidate,
): Promise<void> {
  const value = await readElement(manager, record, candidate, {
    read: NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION,
    failure: "The selected preview element could not be inspected safely.",
  });
  const found = parseNativeWorkbenchAnnotationSelection(value);
  const { elementPath, tagName } = candidate.selection;
  if (found.tagName !== tagName || found.elementPath !== elementPath) {
    throw new Error("The preview DOM changed after the element was selected.");
  }
  applyAnnotationGeometry(manager, record, candidate, found);
}

async function refreshAnnotationGeometry(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  candidate: NativeWorkbenchAnnotationCandidate,
): Promise<void> {
  const value = await readElement(manager, record, candidate, {
    read: NATIVE_WORKBENCH_ANNOTATION_GEOMETRY_FUNCTION,
    failure: "The selected preview element geometry is unavailable.",
  });
  applyAnnotationGeometry(manager, record, candidate, parseNativeWorkbenchAnnotationGeometry(value));
}

async function readElement(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  candidate: NativeWorkbenchAnnotationCandidate,
  { failure, read }: { readonly read: string; readonly failure: string },
): Promise<unknown> {
  const isCurrent =
    record.annotationCandidate === candidate &&
    record.annotationDocumentGeneration === candidate.documentGeneration &&
    isActiveAnnotationRecord(manager, record);
  if (!isCurrent) throw new Error("The selected preview element is stale or unavailable.");
  const answer = recordOf(
    await record.channel.command("Runtime.callFunctionOn", {
      objectId: candidate.objectId,
      objectGroup: candidate.objectGroup,
      functionDeclaration: read,
      awaitPromise: true,
      returnByValue: true,
      silent: true,
    }),
  );
  if (answer?.exceptionDetails !== undefined) throw new Error(failure);
  const value = recordOf(answer?.result)?.value;
  if (recordOf(value)?.ok === false) throw new Error("The selected preview element is no longer editable.");
  return value;
}

function applyAnnotationGeometry(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  candidate: NativeWorkbenchAnnotationCandidate,
  { rect, viewportHeight, viewportWidth }: NativeWorkbenchAnnotationGeometry,
): void {
  if (record.annotationCandidate !== candidate) {
    throw new Error("The selected preview element changed during inspection.");
  }
  candidate.selection = { ...candidate.selection, rect: plainRect(rect) };
  candidate.viewportWidth = viewportWidth;
  candidate.viewportHeight = viewportHeight;
  manager.followAnnotatedElement(record);
}

function plainRect({ height, width, x, y }: AnnotationRect): AnnotationRect {
  return { x, y, width, height };
}

/** Never reads twice at the same time, however long the page takes. */
export function startAnnotationGeometryWatcher(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  candidate: NativeWorkbenchAnnotationCandidate,
): void {
  stopAnnotationGeometryWatcher(candidate);
  const isCurrent = () => record.annotationCandidate === candidate;
  const tick = () => {
    candidate.geometryTimer = manager.options.clock.after(READING_PERIOD_MS, tick);
    if (candidate.geometryRefreshPending || !isCurrent()) return;
    if (!manager.activeAnnotationOverlayBinding(record)) return;
    candidate.geometryRefreshPending = true;
    refreshAnnotationGeometry(manager, record, candidate)
      .catch(() => {
        // A read may outlive its watcher, and must not end the pick of the next element.
        if (isCurrent() && candidate.geometryTimer)
          manager.cancelAnnotationInteraction(record, "selection-stale");
      })
      .finally(() => {
        candidate.geometryRefreshPending = false;
      });
  };
  candidate.geometryTimer = manager.options.clock.after(READING_PERIOD_MS, tick);
}

export function stopAnnotationGeometryWatcher(candidate: NativeWorkbenchAnnotationCandidate): void {
  candidate.geometryTimer?.();
  candidate.geometryTimer = null;
}
