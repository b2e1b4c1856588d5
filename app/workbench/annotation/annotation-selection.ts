import { randomUUID } from "node:crypto";
import { messageOf } from "../../core/message-of.ts";
import { recordOf } from "../../core/record.ts";
import { openIsolatedWorld } from "../surface/isolated-world.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { auditAnnotationPicker } from "./annotation-audit.ts";
import { NativeWorkbenchAnnotationCandidate } from "./annotation-candidate.ts";
import {
  NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION,
  NATIVE_WORKBENCH_ANNOTATION_NORMALIZE_FUNCTION,
} from "./annotation-page-scripts.ts";
import { isActiveAnnotationRecord, type PickerTransition } from "./annotation-picker.ts";
import {
  type NativeWorkbenchAnnotationSelection,
  parseNativeWorkbenchAnnotationSelection,
} from "./native-workbench-annotation-contract.ts";

/**
 * The user has clicked something while the picker was armed. It becomes the surface's candidate and is told to the Control UI;
 * when it can't be annotated, the user may pick again. Null stands for something in a frame of another site.
 */
export async function handleAnnotationNodeSelected(
  record: NativeWorkbenchSurfaceRecord,
  backendNodeId: number | null,
): Promise<void> {
  const { annotation, channel } = record;
  if (!annotation.picker.isActive || !isActiveAnnotationRecord(record)) return;
  const transition = annotation.picker.leave();
  const objectGroup = `pellowmarsh-annotation-${randomUUID()}`;
  // The second half of a double click would press what the first has only pointed at.
  const ignoreInput = (ignore: boolean) =>
    channel.command("Input.setIgnoreInputEvents", { ignore }).catch(() => {});
  ignoreInput(true);
  try {
    await annotation.picker.switchOff();
    if (backendNodeId === null) throw new Error("Unsupported preview node.");
    const picked = await inspectNode(record, backendNodeId, objectGroup);
    take(record, transition, picked, objectGroup);
  } catch (error) {
    await reject(record, transition, messageOf(error));
  } finally {
    ignoreInput(false);
    if (annotation.candidate?.objectGroup !== objectGroup) {
      channel.command("Runtime.releaseObjectGroup", { objectGroup }).catch(() => {});
    }
  }
}

interface PickedElement {
  readonly objectId: string;
  readonly pickedId: string;
  readonly found: NativeWorkbenchAnnotationSelection;
}

async function inspectNode(
  record: NativeWorkbenchSurfaceRecord,
  backendNodeId: number,
  objectGroup: string,
): Promise<PickedElement> {
  const command = async (method: string, parameters?: object) =>
    recordOf(await record.channel.command(method, parameters)) ?? {};
  const call = (
    objectId: string,
    functionDeclaration: string,
    returnByValue: boolean,
    given: readonly object[] = [],
  ) => {
    const own = {
      objectId,
      arguments: given,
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
  const picked = { objectId: nodeId };
  const inspected = await call(objectId, NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION, true, [picked]);
  if (inspected.exceptionDetails !== undefined) {
    throw new Error("The selected preview node could not be inspected safely.");
  }
  const value = recordOf(inspected.result)?.value;
  if (recordOf(value)?.ok === false) throw new Error("Unsupported preview node.");
  return { objectId, pickedId: nodeId, found: parseNativeWorkbenchAnnotationSelection(value) };
}

function objectIdOf(remoteObject: unknown): string | null {
  const objectId = recordOf(remoteObject)?.objectId;
  return typeof objectId === "string" && objectId ? objectId : null;
}

/** The Control UI never hears of a selection that is not the surface's own at that moment. */
function take(
  record: NativeWorkbenchSurfaceRecord,
  { documentGeneration, pickerEpoch }: PickerTransition,
  { found, objectId, pickedId }: PickedElement,
  objectGroup: string,
): void {
  const isUnchanged =
    record.annotation.picker.epoch === pickerEpoch &&
    record.annotationDocumentGeneration === documentGeneration &&
    isActiveAnnotationRecord(record);
  if (!isUnchanged) throw new Error("The selected preview element changed during inspection.");
  const { elementPath, locatorHint, rect, selectionText, tagName } = found;
  const { annotation, manager, targetRef } = record;
  const selection = {
    selectionId: randomUUID(),
    ...{ tagName, elementPath, targetRef, locatorHint, selectionText, rect },
  };
  const handle = { documentGeneration, objectGroup, objectId, pickedId };
  annotation.take(new NativeWorkbenchAnnotationCandidate(record, selection, found, handle));
  auditAnnotationPicker(record, "selection-emitted", "succeeded", "completed");
  manager.emit(record, "annotation-selected", { selection });
}

/** Says why, and arms the picker again. Silent when something newer has taken over. */
async function reject(
  record: NativeWorkbenchSurfaceRecord,
  transition: PickerTransition,
  message: string,
): Promise<void> {
  const { annotation, manager } = record;
  const { picker } = annotation;
  if (!picker.isCurrent(transition)) return;
  annotation.take(null);
  auditAnnotationPicker(record, "selection-rejected", "failed", "selection-rejected");
  const action = "annotation-picker";
  manager.emit(record, "blocked-action", { action, reason: message.slice(0, 200) });
  // Only in the document of the pick: in the next one, the user has not asked for the picker.
  const rearm = picker.begin(transition.documentGeneration);
  const { ok } = await picker.arm(rearm);
  if (ok || !picker.isCurrent(rearm)) return;
  manager.emit(record, "blocked-action", {
    ...{ action, code: "ANNOTATION_REARM_FAILED", reason: "annotation-picker-rearm-failed" },
    surfaceInstanceId: record.surfaceInstanceId,
  });
}
