import { recordOf } from "../core/record.ts";
import { handleAnnotationNodeSelected } from "./annotation/annotation-selection.ts";
import { invalidateBrowserAnchors } from "./browser-anchors.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";
import { failRecord } from "./surface-teardown.ts";

const NATIVE_WORKBENCH_CDP_TIMEOUT_MS = 5000;

/**
 * Attaches the surface's one DevTools channel, once for its life. An engine that loses it never gets it back: an offline
 * preview ends with the guard that stood on it, any other surface goes on without annotation and agent.
 */
export async function ensureDebuggerAttached(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): Promise<void> {
  const { contents, openerTargetRef } = record;
  const { devTools } = contents;
  if (devTools.isAttached) return;
  // A page that never loaded anything has nothing to attach to, and this document is ours.
  if (!contents.url && openerTargetRef === undefined) await contents.load("about:blank");
  devTools.attach("1.3");
  devTools.message.listen(({ method, parameters, sessionId }) => {
    // The agent's own session speaks there too. Whatever fails in a page, its elements are still where they were.
    if (sessionId !== null) return;
    if (tellsOfFailure(method, parameters)) record.browserRuntimeException = true;
    if (method !== "Overlay.inspectNodeRequested") return;
    const backendNodeId = recordOf(parameters)?.backendNodeId;
    if (typeof backendNodeId === "number" && Number.isSafeInteger(backendNodeId) && backendNodeId > 0) {
      handleAnnotationNodeSelected(manager, record, backendNodeId);
    }
  });
  devTools.detached.listen(({ reason }) => detached(manager, record, reason));
}

function tellsOfFailure(method: string, parameters: unknown): boolean {
  if (method === "Runtime.exceptionThrown") return true;
  const type = recordOf(parameters)?.type;
  return method === "Runtime.consoleAPICalled" && (type === "error" || type === "assert");
}

function detached(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  reason: string,
): void {
  record.cdpReady = false;
  record.annotationPickerActive = false;
  invalidateBrowserAnchors(manager, record);
  manager.cancelAnnotationInteraction(record, "debugger-detached");
  if (record.debuggerExpectedDetach || record.disposed || record.crashed) return;
  if (record.mode === "offline") {
    failRecord(manager, record, "error", {
      message: "The offline browser isolation guard stopped unexpectedly.",
      reason: reason || "offline-realm-guard-detached",
    });
    return;
  }
  // The page is about to go, and there will be nothing to annotate.
  if (reason === "target closed") return;
  const detail = { action: "annotation-picker", reason: reason || "annotation-debugger-detached" };
  manager.emit(record, "blocked-action", detail);
}

/**
 * Sends one command after every earlier one of the surface has ended, and waits for at most 5 s. `beforeSend` runs right
 * before, and may throw to keep it back.
 */
export function cdpCommand(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  method: string,
  parameters: object = {},
  beforeSend: () => void = () => {},
): Promise<unknown> {
  const answer = record.cdpQueue.then(() => {
    beforeSend();
    const { contents, crashed, disposed } = record;
    if (disposed || crashed || contents.isDestroyed || !contents.devTools.isAttached) {
      throw new Error("The isolated DOM inspector is unavailable.");
    }
    return new Promise((resolve, reject) => {
      const fail = () => reject(new Error(`DOM inspector command timed out: ${method}`));
      const stopClock = manager.options.clock.after(NATIVE_WORKBENCH_CDP_TIMEOUT_MS, fail);
      contents.devTools.send(method, parameters).then(resolve, reject).finally(stopClock);
    });
  });
  record.cdpQueue = answer.catch(() => {});
  return answer;
}
