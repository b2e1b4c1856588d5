import { recordOf } from "../core/record.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** An element that a plain snapshot has named. */
export interface BrowserElementAnchor {
  readonly objectId: string;
  readonly documentGeneration: number;
}

/** The document may have changed: what the agent knows of its elements is no longer good. */
export function invalidateBrowserAnchors(record: NativeWorkbenchSurfaceRecord): void {
  record.pageDriver?.invalidate();
  const { browserObjectGroup: objectGroup } = record;
  record.browserObjectGroup = null;
  if (objectGroup) record.channel.command("Runtime.releaseObjectGroup", { objectGroup }).catch(() => {});
  record.browserAnchors.clear();
}

export interface IsolatedDocumentRoot {
  readonly rootObjectId: string;
  readonly executionContextId: number;
}

/** The document element, in a world that the page's own scripts cannot reach. */
export async function browserRoot(
  record: NativeWorkbenchSurfaceRecord,
  objectGroup: string,
): Promise<IsolatedDocumentRoot> {
  const command = async (method: string, parameters?: object) =>
    recordOf(await record.channel.command(method, parameters)) ?? {};
  const { frameTree } = await command("Page.getFrameTree");
  const frameId = recordOf(recordOf(frameTree)?.frame)?.id;
  if (typeof frameId !== "string" || !frameId) {
    throw new Error("The top-level preview frame is unavailable.");
  }
  const { executionContextId } = await command("Page.createIsolatedWorld", {
    frameId,
    worldName: "pellowmarsh-artifact-browser",
    // The protocol's own spelling.
    grantUniveralAccess: false,
  });
  if (!Number.isSafeInteger(executionContextId)) {
    throw new Error("The isolated browser inspector context is unavailable.");
  }
  const { exceptionDetails, result } = await command("Runtime.evaluate", {
    expression: "document.documentElement",
    contextId: executionContextId,
    objectGroup,
    returnByValue: false,
    silent: true,
  });
  const rootObjectId = recordOf(result)?.objectId;
  if (exceptionDetails !== undefined || typeof rootObjectId !== "string" || !rootObjectId) {
    throw new Error("The browser page root is unavailable.");
  }
  return { rootObjectId, executionContextId: executionContextId as number };
}
