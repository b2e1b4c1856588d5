import { recordOf } from "../../core/record.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { openIsolatedWorld } from "./isolated-world.ts";

/** The document may have changed: what the agent knows of its elements is no longer good. */
export function invalidateBrowserAnchors(record: NativeWorkbenchSurfaceRecord): void {
  record.pageDriver?.invalidate();
  const { browserObjectGroup: objectGroup } = record;
  record.browserObjectGroup = null;
  if (objectGroup) record.channel.command("Runtime.releaseObjectGroup", { objectGroup }).catch(() => {});
  record.browserAnchors.clear();
}

interface IsolatedDocumentRoot {
  readonly rootObjectId: string;
  readonly executionContextId: number;
}

/** The document element, in a world that the page's own scripts cannot reach. */
export async function browserRoot(
  record: NativeWorkbenchSurfaceRecord,
  objectGroup: string,
): Promise<IsolatedDocumentRoot> {
  const executionContextId = await openIsolatedWorld(record, "pellowmarsh-artifact-browser");
  if (executionContextId === null) {
    throw new Error("The isolated browser inspector context is unavailable.");
  }
  const answer = await record.channel.command("Runtime.evaluate", {
    expression: "document.documentElement",
    contextId: executionContextId,
    objectGroup,
    returnByValue: false,
    silent: true,
  });
  const { exceptionDetails, result } = recordOf(answer) ?? {};
  const rootObjectId = recordOf(result)?.objectId;
  if (exceptionDetails !== undefined || typeof rootObjectId !== "string" || !rootObjectId) {
    throw new Error("The browser page root is unavailable.");
  }
  return { rootObjectId, executionContextId };
}
