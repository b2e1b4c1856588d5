import type { WindowAnswer, WindowRequest } from "../platform/pages.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** A page wants a new window. No surface gets a free-standing one. */
export function answerWindowRequest(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  { url }: WindowRequest,
): WindowAnswer {
  if (record.version > 1) {
    const detail = { action: "popup", targetUrl: url, reason: "navigation-policy" };
    manager.emit(record, "blocked-action", detail);
  }
  return "refuse";
}

/** Asks whether a page may open the program for a mail, message or phone address. Nobody waits for the answer. */
export async function confirmExternalProtocol(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _url: string,
): Promise<void> {}
