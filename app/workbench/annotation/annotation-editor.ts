/**
 * Writing a note about the picked element. The Control UI opens the editor, hears what the user wants from it, and closes it once
 * that is done. What the user asks for is only passed on: a note that could not be saved is still there to try again.
 */

import { messageOf } from "../../core/message-of.ts";
import type { Plain } from "../../platform/events.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import type { AnnotationFallbackReason, NativeWorkbenchResult } from "../surface-events.ts";
import { setPhysicalVisibility, setSurfaceVisibility } from "../surface-placement.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { auditAnnotationPicker } from "./annotation-audit.ts";
import {
  type NativeWorkbenchAnnotationCandidate,
  refreshAnnotationCandidateIntegrity,
  startAnnotationGeometryWatcher,
  stopAnnotationGeometryWatcher,
} from "./annotation-candidate.ts";
import {
  annotationOverlayBounds,
  annotationOverlayForOwner,
  closeAnnotationOverlayBinding,
  disposeAnnotationOverlay,
  focusAnnotationOverlay,
  followAnnotatedElement,
  type NativeWorkbenchAnnotationOverlay,
  type NativeWorkbenchAnnotationOverlayBinding,
  presentAnnotationOverlay,
} from "./annotation-editor-view.ts";
import {
  annotationFailure,
  annotationPickerTransitionIsCurrent,
  armAnnotationPicker,
  beginPickerTransition,
  endAnnotationFallback,
  isActiveAnnotationRecord,
  NATIVE_WORKBENCH_ANNOTATION_HIGHLIGHT_CONFIG,
} from "./annotation-picker.ts";
import {
  NATIVE_WORKBENCH_ANNOTATION_EDITOR_MIN_HEIGHT,
  type NativeWorkbenchAnnotationOverlayCloseRequest,
  type NativeWorkbenchAnnotationOverlayCopy,
  type NativeWorkbenchAnnotationOverlayMessage,
  type NativeWorkbenchAnnotationOverlayShowRequest,
  type NativeWorkbenchAnnotationOverlayUpdateRequest,
  OVERLAY_CHANNEL,
  parseNativeWorkbenchAnnotationOverlayMessage,
} from "./native-workbench-annotation-contract.ts";

/** For a Control UI that has no texts of its own. */
const NATIVE_WORKBENCH_ANNOTATION_OVERLAY_DEFAULT_COPY: NativeWorkbenchAnnotationOverlayCopy = {
  targetLabel: "Selected area",
  contextLabel: "Current selection",
  bodyLabel: "Page annotation",
  placeholder: "Describe what you want to change…",
  newlineHint: "Shift + Enter for a new line",
  cancelLabel: "Cancel",
  submitLabel: "Add annotation",
  emptyBodyMessage: "Describe the requested change.",
};

const unavailable = (message: string) => annotationFailure("ANNOTATION_UNAVAILABLE", message);

/** The editor of the window when it is open for this surface, else null. */
export function activeAnnotationOverlayBinding(
  { annotationOverlays }: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): NativeWorkbenchAnnotationOverlayBinding | null {
  const binding = annotationOverlays.get(record.owner)?.binding;
  return binding?.record === record ? binding : null;
}

export async function showArtifactAnnotationOverlay(
  manager: NativeWorkbenchSurfaceManager,
  request: NativeWorkbenchAnnotationOverlayShowRequest,
): Promise<NativeWorkbenchResult> {
  const { annotationId, selectionId, surfaceId } = request;
  const record = manager.annotationRecordForUiRequest(surfaceId);
  const candidate = record?.annotationCandidate;
  const stale = "The selected preview element is stale or unavailable.";
  if (!record) return unavailable(stale);
  // Who points at the next thing already must see the page.
  if (record.annotationPickerActive) return unavailable(stale);
  if (!candidate || !isCandidateCurrent(record, selectionId)) {
    manager.clearAnnotationCandidate(record);
    failAnnotationOverlay(manager, record, annotationId, "selection-stale");
    return unavailable(stale);
  }
  try {
    await refreshAnnotationCandidateIntegrity(manager, record, candidate);
  } catch (error) {
    const { annotationCandidate: present, annotationDocumentGeneration, annotationFallbackActive } = record;
    const isNewDocument = annotationDocumentGeneration !== candidate.documentGeneration;
    // Whoever has meanwhile closed the note, pointed anew or looked at another tab would find the page gone.
    const isWanted = present === candidate || (!present && (isNewDocument || annotationFallbackActive));
    if (isWanted && isActiveAnnotationRecord(manager, record)) {
      manager.clearAnnotationCandidate(record);
      failAnnotationOverlay(manager, record, annotationId, "selection-stale");
    }
    return unavailable(messageOf(error));
  }
  return open(manager, record, candidate, request);
}

async function open(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  candidate: NativeWorkbenchAnnotationCandidate,
  request: NativeWorkbenchAnnotationOverlayShowRequest,
): Promise<NativeWorkbenchResult> {
  let own: NativeWorkbenchAnnotationOverlayBinding | null = null;
  const assertUnchanged = (isStillBound = true) => {
    const isSame = isActiveAnnotationRecord(manager, record) && record.annotationCandidate === candidate;
    if (!isSame || !isStillBound) {
      throw new Error("The selected preview element changed before the editor opened.");
    }
  };
  try {
    const overlay = annotationOverlayForOwner(manager, record.owner);
    await overlay.ready;
    assertUnchanged();
    own = bind(manager, overlay, record, request);
    await highlight(record, candidate);
    assertUnchanged(overlay.binding === own);
    presentAnnotationOverlay(manager, overlay, annotationOverlayBounds(manager, record, candidate), false);
    endAnnotationFallback(manager, record);
    focusAnnotationOverlay(manager, overlay);
    startAnnotationGeometryWatcher(manager, record, candidate);
    return { ok: true };
  } catch (error) {
    const overlay = manager.annotationOverlays.get(record.owner);
    // The editor of a newer note, which took over while this one was opening, is none of our business.
    if (!overlay?.binding || overlay.binding === own) {
      if (record.annotationCandidate) stopAnnotationGeometryWatcher(record.annotationCandidate);
      // The next attempt gets a new view. The element is kept for it.
      if (overlay) await disposeAnnotationOverlay(manager, overlay);
      endAnnotationFallback(manager, record);
    }
    return annotationFailure("PREVIEW_RENDERER_FAILED", messageOf(error));
  }
}

async function highlight(
  record: NativeWorkbenchSurfaceRecord,
  { objectId }: NativeWorkbenchAnnotationCandidate,
): Promise<void> {
  const highlightConfig = NATIVE_WORKBENCH_ANNOTATION_HIGHLIGHT_CONFIG;
  await record.channel.command("Overlay.highlightNode", { objectId, highlightConfig });
}

/** Gives the view to this note, whichever it had before. */
function bind(
  manager: NativeWorkbenchSurfaceManager,
  overlay: NativeWorkbenchAnnotationOverlay,
  record: NativeWorkbenchSurfaceRecord,
  request: NativeWorkbenchAnnotationOverlayShowRequest,
): NativeWorkbenchAnnotationOverlayBinding {
  closeAnnotationOverlayBinding(overlay);
  const { annotationId, editorState, initialBody, selectionId } = request;
  const [port, pagePort] = manager.options.platform.ports.createChannel();
  const editorVersion = request.overlayEditorVersion ?? 1;
  const contentHeight = NATIVE_WORKBENCH_ANNOTATION_EDITOR_MIN_HEIGHT;
  const binding: NativeWorkbenchAnnotationOverlayBinding = {
    annotationId,
    port,
    record,
    selectionId,
    editorVersion,
    contentHeight,
  };
  overlay.binding = binding;
  port.message.listen(({ data }) => hear(manager, overlay, binding, data));
  port.closed.listen(() => {
    if (overlay.binding !== binding) return;
    failAnnotationOverlay(manager, record, annotationId, "trusted-overlay-channel-closed");
  });
  port.start();
  const copy = request.copy ?? NATIVE_WORKBENCH_ANNOTATION_OVERLAY_DEFAULT_COPY;
  const init = {
    version: editorVersion,
    initialBody,
    copy,
    ...(editorState && { editorState: { ...editorState } }),
  };
  overlay.view.page.sendPort(OVERLAY_CHANNEL, init, pagePort);
  return binding;
}

function hear(
  manager: NativeWorkbenchSurfaceManager,
  overlay: NativeWorkbenchAnnotationOverlay,
  binding: NativeWorkbenchAnnotationOverlayBinding,
  data: Plain,
): void {
  const { annotationId, record, selectionId } = binding;
  const isCurrent =
    overlay.binding === binding &&
    isActiveAnnotationRecord(manager, record) &&
    record.annotationCandidate?.selection.selectionId === selectionId;
  if (!isCurrent) return;
  let message: NativeWorkbenchAnnotationOverlayMessage;
  try {
    message = parseNativeWorkbenchAnnotationOverlayMessage(data);
    if (message.version !== binding.editorVersion) throw new Error("This is another editor.");
  } catch {
    return failAnnotationOverlay(manager, record, annotationId, "invalid-overlay-message");
  }
  const cancelled = { annotationId, reason: "user-cancelled" };
  switch (message.type) {
    case "content-size":
      if (message.height === binding.contentHeight) return;
      binding.contentHeight = message.height;
      return followAnnotatedElement(manager, record);
    case "draft-changed":
      return manager.emit(record, "annotation-draft-change", { annotationId, body: message.body });
    case "submit":
      return manager.emit(record, "annotation-submit", { annotationId, body: message.body });
    case "record-current":
      return manager.emit(record, "annotation-record-current", { annotationId, body: message.body });
    case "request-batch-submit":
      return manager.emit(record, "annotation-batch-submit", { annotationId, body: message.body });
    case "cancel":
      return manager.emit(record, "annotation-cancel", cancelled);
    case "cancel-current":
      return manager.emit(record, "annotation-cancel", { ...cancelled, body: message.body });
  }
}

/** The Control UI has to take the note in a way of its own. Until it closes the editor, the page stays hidden. */
export function failAnnotationOverlay(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  annotationId: string,
  reason: AnnotationFallbackReason,
): void {
  if (record.annotationCandidate) stopAnnotationGeometryWatcher(record.annotationCandidate);
  if (activeAnnotationOverlayBinding(manager, record)) manager.closeAnnotationOverlayBinding(record.owner);
  record.annotationFallbackActive = true;
  setPhysicalVisibility(manager, record, false);
  manager.emit(record, "annotation-overlay-fallback", { annotationId, reason });
}

export function updateArtifactAnnotationOverlay(
  manager: NativeWorkbenchSurfaceManager,
  { annotationId, editorState, surfaceId }: NativeWorkbenchAnnotationOverlayUpdateRequest,
): NativeWorkbenchResult {
  const record = manager.annotationRecordForUiRequest(surfaceId);
  const binding = record && activeAnnotationOverlayBinding(manager, record);
  const isOpen =
    binding?.annotationId === annotationId &&
    binding.editorVersion === 2 &&
    isCandidateCurrent(binding.record, binding.selectionId);
  if (!isOpen) {
    const message = "The annotation editor changed before its state could be updated.";
    return { ...unavailable(message), retryable: false };
  }
  try {
    binding.port.post({ version: 2, type: "editor-state", editorState: { ...editorState } });
  } catch {
    return unavailable("The annotation editor is unavailable.");
  }
  return { ok: true };
}

export async function closeArtifactAnnotationOverlay(
  manager: NativeWorkbenchSurfaceManager,
  { annotationId, rearm, surfaceId }: NativeWorkbenchAnnotationOverlayCloseRequest,
): Promise<NativeWorkbenchResult> {
  const record = manager.surfaces.get(surfaceId);
  if (!record || record.disposed) {
    const message = "The native Workbench surface no longer exists.";
    return annotationFailure("PREVIEW_CAPABILITY_EXPIRED", message);
  }
  const binding = manager.annotationOverlays.get(record.owner)?.binding;
  if (annotationId !== undefined && binding && binding.annotationId !== annotationId) {
    return annotationFailure("ANNOTATION_BUSY", "The trusted annotation editor changed.");
  }
  if (rearm) return closeAndRearm(manager, record);
  finish(manager, record);
  return { ok: true };
}

/** Nothing is written about the surface any more, and its page is there again. */
function finish(manager: NativeWorkbenchSurfaceManager, record: NativeWorkbenchSurfaceRecord): void {
  manager.closeAnnotationOverlayBinding(record.owner);
  manager.clearAnnotationCandidate(record);
  endAnnotationFallback(manager, record);
}

/** Arms the picker before the editor goes: whoever has several things to say points at the next one at once. */
async function closeAndRearm(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): Promise<NativeWorkbenchResult> {
  const binding = activeAnnotationOverlayBinding(manager, record);
  const { annotationCandidate: candidate } = record;
  const canRearm =
    binding &&
    candidate?.documentGeneration === record.annotationDocumentGeneration &&
    record.channel.isReady &&
    isActiveAnnotationRecord(manager, record) &&
    record.rect;
  if (!canRearm) return unavailable("The trusted annotation editor cannot rearm the picker.");

  const startedAt = manager.options.clock.wall();
  const transition = beginPickerTransition(record, record.annotationDocumentGeneration, binding);
  auditAnnotationPicker(manager, record, "close-start", "started", "requested", startedAt);
  stopAnnotationGeometryWatcher(candidate);
  // A click that comes too early must reach neither the page nor a picker that is not there yet.
  setSurfaceVisibility(manager, record, false);
  const result = await armAnnotationPicker(manager, record, transition);
  if (result.ok && annotationPickerTransitionIsCurrent(manager, record, transition)) {
    finish(manager, record);
    return result;
  }

  // Whatever came in between, the page must not stay hidden.
  if (isActiveAnnotationRecord(manager, record) && record.rect) setPhysicalVisibility(manager, record, true);
  const isStillOpen = activeAnnotationOverlayBinding(manager, record) === binding;
  if (manager.isCurrent(record) && isStillOpen && record.annotationCandidate === candidate) {
    startAnnotationGeometryWatcher(manager, record, candidate);
    // The picker has taken the mark of the element that the user still writes about.
    highlight(record, candidate).catch(() => {});
  }
  if (!result.ok) return result;
  auditAnnotationPicker(manager, record, "cancelled", "cancelled", "superseded", startedAt);
  return unavailable("The annotation picker handoff was superseded.");
}

function isCandidateCurrent(
  { annotationCandidate, annotationDocumentGeneration }: NativeWorkbenchSurfaceRecord,
  selectionId: string,
): boolean {
  return (
    annotationCandidate?.selection.selectionId === selectionId &&
    annotationCandidate.documentGeneration === annotationDocumentGeneration
  );
}
