import { randomUUID } from "node:crypto";
import { messageOf } from "../../core/message-of.ts";
import { recordOf } from "../../core/record.ts";
import { openIsolatedWorld } from "../isolated-world.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { auditAnnotationPicker } from "./annotation-audit.ts";
import {
  NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION,
  NATIVE_WORKBENCH_ANNOTATION_NORMALIZE_FUNCTION,
} from "./annotation-page-scripts.ts";
import {
  annotationPickerTransitionIsCurrent,
  armAnnotationPicker,
  beginPickerTransition,
  clearAnnotationInspectState,
  isActiveAnnotationRecord,
  type PickerTransition,
} from "./annotation-picker.ts";
import {
  type NativeWorkbenchAnnotationSelection,
  parseNativeWorkbenchAnnotationSelection,
} from "./native-workbench-annotation-contract.ts";

/**
 * The user has clicked something while the picker was armed. It becomes the surface's candidate and is told to the Control UI;
 * when it can't be annotated, the user may pick again.
 */
export async function handleAnnotationNodeSelected(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  backendNodeId: number,
): Promise<void> {
  if (!record.annotationPickerActive || !isActiveAnnotationRecord(manager, record)) return;
  const transition = beginPickerTransition(record);
  record.annotationPickerActive = false;
  const objectGroup = `pellowmarsh-annotation-${randomUUID()}`;
  try {
    // The engine has left its inspect mode by itself.
    await clearAnnotationInspectState(record, false);
    const picked = await inspectNode(record, backendNodeId, objectGroup);
    take(manager, record, transition, picked, objectGroup);
  } catch (error) {
    await reject(manager, record, transition, messageOf(error));
  } finally {
    if (record.annotationCandidate?.objectGroup !== objectGroup) {
      record.channel.command("Runtime.releaseObjectGroup", { objectGroup }).catch(() => {});
    }
  }
}

interface PickedElement {
  readonly objectId: string;
  readonly found: NativeWorkbenchAnnotationSelection;
}

async function inspectNode(
  record: NativeWorkbenchSurfaceRecord,
  backendNodeId: number,
  objectGroup: string,
): Promise<PickedElement> {
  const command = async (method: string, parameters?: object) =>
    recordOf(await record.channel.command(method, parameters)) ?? {};
  const call = (objectId: string, functionDeclaration: string, returnByValue: boolean) => {
    const own = {
      objectId,
      objectGroup,
      functionDeclaration,
      returnByValue,
      awaitPromise: true,
      silent: true,
    };
    return command("Runtime.callFunctionOn", own);
  };

  const executionContextId = await openIsolatedWorld(record, "pellowmarsh-artifact-annotation");
  if (executionContextId === null) {
    throw new Error("The isolated DOM inspector context is unavailable.");
  }
  const { object } = await command("DOM.resolveNode", { backendNodeId, executionContextId, objectGroup });
  const nodeId = objectIdOf(object);
  if (!nodeId) throw new Error("The selected preview node is unavailable.");
  const element = await call(nodeId, NATIVE_WORKBENCH_ANNOTATION_NORMALIZE_FUNCTION, false);
  const objectId = objectIdOf(element.result);
  if (element.exceptionDetails !== undefined || !objectId) {
    throw new Error("The selected preview node has no document element.");
  }
  const inspected = await call(objectId, NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION, true);
  if (inspected.exceptionDetails !== undefined) {
    throw new Error("The selected preview node could not be inspected safely.");
  }
  const value = recordOf(inspected.result)?.value;
  if (recordOf(value)?.ok === false) throw new Error("Unsupported preview node.");
  return { objectId, found: parseNativeWorkbenchAnnotationSelection(value) };
}

function objectIdOf(remoteObject: unknown): string | null {
  const objectId = recordOf(remoteObject)?.objectId;
  return typeof objectId === "string" && objectId ? objectId : null;
}

/** The Control UI never hears of a selection that is not the surface's own at that moment. */
function take(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  { documentGeneration, pickerEpoch }: PickerTransition,
  { found, objectId }: PickedElement,
  objectGroup: string,
): void {
  const isUnchanged =
    record.annotationPickerEpoch === pickerEpoch &&
    record.annotationDocumentGeneration === documentGeneration &&
    isActiveAnnotationRecord(manager, record);
  if (!isUnchanged) throw new Error("The selected preview element changed during inspection.");
  const { elementPath, locatorHint, rect, selectionText, tagName, viewportHeight, viewportWidth } = found;
  const { targetRef } = record;
  const selection = {
    selectionId: randomUUID(),
    ...{ tagName, elementPath, targetRef, locatorHint, selectionText, rect },
  };
  record.annotationCandidate = {
    ...{ selection, viewportWidth, viewportHeight, documentGeneration, objectGroup, objectId },
    geometryTimer: null,
    geometryRefreshPending: false,
  };
  auditAnnotationPicker(manager, record, "selection-emitted", "succeeded", "completed");
  manager.emit(record, "annotation-selected", { selection });
}

/** Says why, and arms the picker again. Silent when something newer has taken over. */
async function reject(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  transition: PickerTransition,
  message: string,
): Promise<void> {
  if (!annotationPickerTransitionIsCurrent(manager, record, transition)) return;
  manager.clearAnnotationCandidate(record);
  auditAnnotationPicker(manager, record, "selection-rejected", "failed", "selection-rejected");
  const action = "annotation-picker";
  manager.emit(record, "blocked-action", { action, reason: message.slice(0, 200) });
  // In the document of the pick: the next one is no place to pick in unasked.
  const rearm = beginPickerTransition(record, transition.documentGeneration);
  const { ok } = await armAnnotationPicker(manager, record, rearm);
  if (ok || !annotationPickerTransitionIsCurrent(manager, record, rearm)) return;
  manager.emit(record, "blocked-action", {
    ...{ action, code: "ANNOTATION_REARM_FAILED", reason: "annotation-picker-rearm-failed" },
    surfaceInstanceId: record.surfaceInstanceId,
  });
}
