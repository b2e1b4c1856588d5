/**
 * The element picker: the engine's own inspect mode, which shows what lies under the pointer and reports what is clicked instead
 * of clicking it. Every change of it is a transition that raises `annotationPickerEpoch` before it waits for anything. One that
 * finds the epoch raised again ends in silence, and leaves alone what its successor has set up.
 */

import { messageOf } from "../../core/message-of.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import type { ArtifactAnnotationCapabilities, NativeWorkbenchResult } from "../surface-events.ts";
import { ownerCanShowSurfaces, setPhysicalVisibility } from "../surface-placement.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { auditAnnotationPicker, boundedAnnotationCdpError } from "./annotation-audit.ts";
import type { NativeWorkbenchAnnotationOverlayBinding } from "./annotation-editor-view.ts";
import { annotationOverlayForOwner } from "./annotation-editor-view.ts";
import type { NativeWorkbenchAnnotationModeRequest } from "./native-workbench-annotation-contract.ts";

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

export type CancelReason =
  | "picker-cancelled"
  | "selection-stale"
  | "surface-navigation"
  | "surface-redirect"
  | "surface-hidden"
  | "surface-closed"
  | "debugger-detached";

/** What a change of the picker has begun with. It may take effect as long as all of it still holds. */
export interface PickerTransition {
  readonly pickerEpoch: number;
  readonly documentGeneration: number;
  /** The editor that has to stay open meanwhile. */
  readonly binding: NativeWorkbenchAnnotationOverlayBinding | null;
}

export function beginPickerTransition(
  record: NativeWorkbenchSurfaceRecord,
  documentGeneration = record.annotationDocumentGeneration,
  binding: NativeWorkbenchAnnotationOverlayBinding | null = null,
): PickerTransition {
  record.annotationPickerEpoch += 1;
  return { pickerEpoch: record.annotationPickerEpoch, documentGeneration, binding };
}

const INSPECTOR_UNAVAILABLE = "The isolated DOM inspector is unavailable.";

export function annotationFailure(code: string, message: string): NativeWorkbenchResult {
  return { ok: false, code, retryable: true, message };
}

/** It is the page that the user sees, or would see if the window could show it. */
export function isActiveAnnotationRecord(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): boolean {
  return (
    record.kind !== "artifact-html" &&
    manager.isCurrent(record) &&
    !record.contents.isDestroyed &&
    manager.activeSurfaceId === record.id &&
    record.visibleRequested
  );
}

export async function getArtifactAnnotationCapabilities(
  manager: NativeWorkbenchSurfaceManager,
): Promise<ArtifactAnnotationCapabilities> {
  const record = manager.annotationRecordForUiRequest(manager.activeSurfaceId ?? "");
  const answer = (picker: boolean, reason?: string): ArtifactAnnotationCapabilities => ({
    version: !record || record.version === 4 ? 4 : 3,
    available: reason === undefined,
    picker,
    trustedOverlay: reason === undefined,
    overlayCopyVersion: 1,
    overlayEditorVersion: 2,
    atomicCloseRearm: true,
    ...(reason !== undefined && { reason }),
  });
  if (!record) return answer(false, "No active browser page is available.");
  if (!record.channel.isReady) return answer(false, INSPECTOR_UNAVAILABLE);
  const overlay = annotationOverlayForOwner(manager, record.owner);
  const hasLoaded = await overlay.ready.then(
    () => true,
    () => false,
  );
  const isThere = hasLoaded && !overlay.disposed && !overlay.view.isDestroyed;
  return isThere && isActiveAnnotationRecord(manager, record)
    ? answer(true)
    : answer(true, "The trusted annotation editor is unavailable.");
}

export async function setArtifactAnnotationMode(
  manager: NativeWorkbenchSurfaceManager,
  { enabled, surfaceId }: NativeWorkbenchAnnotationModeRequest,
): Promise<NativeWorkbenchResult> {
  const record = enabled
    ? manager.annotationRecordForUiRequest(surfaceId)
    : recordForCleanup(manager, surfaceId);
  if (!record) {
    return annotationFailure("PREVIEW_CAPABILITY_EXPIRED", "Open the browser page before annotating it.");
  }
  if (!enabled) {
    const failure = await manager.cancelAnnotationInteraction(record, "picker-cancelled");
    if (failure !== null) return annotationFailure("ANNOTATION_BUSY", failure);
    return { ok: true, pickerEpoch: record.annotationPickerEpoch };
  }
  if (!record.channel.isReady) return annotationFailure("ANNOTATION_UNAVAILABLE", INSPECTOR_UNAVAILABLE);
  if (manager.activeAnnotationOverlayBinding(record)) {
    const message = "Finish the current annotation before choosing another element.";
    return annotationFailure("ANNOTATION_BUSY", message);
  }
  manager.clearAnnotationCandidate(record);
  endAnnotationFallback(manager, record);
  return armAnnotationPicker(manager, record, beginPickerTransition(record));
}

/** Also one that the editor's fallback hides, or that has crashed: what was begun there can always be ended. */
function recordForCleanup(
  { surfaces }: NativeWorkbenchSurfaceManager,
  surfaceId: string,
): NativeWorkbenchSurfaceRecord | null {
  const record = surfaces.get(surfaceId);
  return record && record.kind !== "artifact-html" && !record.disposed ? record : null;
}

/**
 * Off, then on, each time: after a pick, Windows may confirm a mere "on" while the page still gets the clicks.
 */
export async function armAnnotationPicker(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  transition: PickerTransition,
): Promise<NativeWorkbenchResult> {
  const { pickerEpoch } = transition;
  const startedAt = manager.options.clock.wall();
  const isNewest = () => record.annotationPickerEpoch === pickerEpoch;
  const superseded = () => {
    auditAnnotationPicker(manager, record, "cancelled", "cancelled", "superseded", startedAt);
    const message = "The annotation picker was cancelled before it became active.";
    return annotationFailure("ANNOTATION_UNAVAILABLE", message);
  };

  auditAnnotationPicker(manager, record, "arm-start", "started", "requested", startedAt);
  record.annotationPickerActive = false;
  const resetFailure = await clearAnnotationInspectState(record, true);
  if (!annotationPickerTransitionIsCurrent(manager, record, transition)) return superseded();
  if (resetFailure !== null) {
    auditAnnotationPicker(manager, record, "failed", "failed", "reset-failed", startedAt);
    return annotationFailure("ANNOTATION_UNAVAILABLE", resetFailure);
  }

  // Before the command, as the engine may report a click before it has answered.
  record.annotationPickerActive = true;
  try {
    await record.channel.command("Overlay.setInspectMode", {
      mode: "searchForNode",
      highlightConfig: NATIVE_WORKBENCH_ANNOTATION_HIGHLIGHT_CONFIG,
    });
  } catch (error) {
    let message = messageOf(error);
    if (isNewest()) {
      record.annotationPickerActive = false;
      const cleanupFailure = await clearAnnotationInspectState(record, true);
      if (cleanupFailure !== null) message += ` ${cleanupFailure}`;
    }
    auditAnnotationPicker(manager, record, "failed", "failed", "activate-failed", startedAt);
    return annotationFailure("ANNOTATION_UNAVAILABLE", message);
  }
  if (!record.annotationPickerActive || !annotationPickerTransitionIsCurrent(manager, record, transition)) {
    // An overtaken transition would switch off the picker of its successor.
    if (isNewest()) {
      record.annotationPickerActive = false;
      await clearAnnotationInspectState(record, true);
    }
    return superseded();
  }
  auditAnnotationPicker(manager, record, "armed", "succeeded", "completed", startedAt);
  emitAnnotationPickerState(manager, record, "armed");
  return { ok: true, pickerEpoch };
}

export function annotationPickerTransitionIsCurrent(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  { binding, documentGeneration, pickerEpoch }: PickerTransition,
): boolean {
  return (
    record.annotationPickerEpoch === pickerEpoch &&
    record.annotationDocumentGeneration === documentGeneration &&
    isActiveAnnotationRecord(manager, record) &&
    record.rect !== null &&
    ownerCanShowSurfaces(manager, record.owner) &&
    record.channel.isReady &&
    (binding === null || manager.activeAnnotationOverlayBinding(record) === binding)
  );
}

/** Answers what went wrong with switching the inspect mode off, or null. */
export async function clearAnnotationInspectState(
  record: NativeWorkbenchSurfaceRecord,
  inspectModeMayBeActive: boolean,
): Promise<string | null> {
  stopFocusTimer(record);
  const { contents } = record;
  if (!contents.devTools.isAttached) return null;
  let failure: string | null = null;
  if (inspectModeMayBeActive) {
    try {
      await record.channel.command("Overlay.setInspectMode", {
        mode: "none",
        highlightConfig: NATIVE_WORKBENCH_ANNOTATION_HIGHLIGHT_CONFIG,
      });
    } catch (error) {
      // What has gone meanwhile took its inspect mode along.
      if (!record.disposed && contents.devTools.isAttached) {
        failure = `The annotation picker could not be fully disabled: ${boundedAnnotationCdpError(error)}`;
      }
    }
  }
  await record.channel.command("Overlay.hideHighlight").catch(() => {});
  return failure;
}

/**
 * Ends whatever is being annotated on the surface, and tells the Control UI whose note that was. What others could notice has
 * happened before this returns; hardly anybody waits for the rest. Never fails; answers what went wrong, or null.
 */
export async function cancelAnnotationInteraction(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  reason: CancelReason,
): Promise<string | null> {
  if (record.version === 1) return null;
  const startedAt = manager.options.clock.wall();
  const { pickerEpoch } = beginPickerTransition(record);
  const isNewest = () => record.annotationPickerEpoch === pickerEpoch;
  const wasActive = record.annotationPickerActive;
  record.annotationPickerActive = false;
  stopFocusTimer(record);
  manager.clearAnnotationCandidate(record);
  const binding = manager.activeAnnotationOverlayBinding(record);
  if (binding) {
    manager.emit(record, "annotation-cancel", { annotationId: binding.annotationId, reason });
    manager.closeAnnotationOverlayBinding(record.owner);
  }
  if (reason === "surface-hidden" || reason === "surface-closed") record.annotationFallbackActive = false;
  else endAnnotationFallback(manager, record);

  const failure = await clearAnnotationInspectState(record, wasActive);
  if (isNewest()) {
    const mayStillPick = failure !== null && !record.disposed && !record.crashed;
    if (mayStillPick && record.contents.devTools.isAttached) record.annotationPickerActive = true;
    emitAnnotationPickerState(manager, record, failure === null ? reason : "reset-failed");
  }
  if (failure === null) auditAnnotationPicker(manager, record, "cancelled", "cancelled", reason, startedAt);
  else auditAnnotationPicker(manager, record, "failed", "failed", "reset-failed", startedAt);
  return failure;
}

/** The page comes back that the editor's fallback or a hand-off to the picker has hidden. */
export function endAnnotationFallback(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): void {
  record.annotationFallbackActive = false;
  // One that has no place in the window any more would come up where it was, over the Control UI.
  if (isActiveAnnotationRecord(manager, record) && record.rect && !record.view.isVisible) {
    setPhysicalVisibility(manager, record, true);
  }
}

export function stopFocusTimer(record: NativeWorkbenchSurfaceRecord): void {
  record.annotationFocusTimer?.();
  record.annotationFocusTimer = null;
}

function emitAnnotationPickerState(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  reason: string,
): void {
  if (record.version < 3) return;
  manager.emit(record, "annotation-picker-state", {
    enabled: record.annotationPickerActive,
    reason,
    pickerEpoch: record.annotationPickerEpoch,
    surfaceInstanceId: record.surfaceInstanceId,
  });
}
