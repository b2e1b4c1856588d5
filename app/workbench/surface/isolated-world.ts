import { recordOf } from "../../core/record.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/** Opens a world in the top document that the page's own scripts cannot reach. Null when the engine gives none. */
export async function openIsolatedWorld(
  { channel }: NativeWorkbenchSurfaceRecord,
  worldName: string,
): Promise<number | null> {
  const frameTree = recordOf(recordOf(await channel.command("Page.getFrameTree"))?.frameTree);
  const frameId = recordOf(frameTree?.frame)?.id;
  if (typeof frameId !== "string" || !frameId) {
    throw new Error("The top-level preview frame is unavailable.");
  }
  // The protocol's own spelling.
  const world = { frameId, worldName, grantUniveralAccess: false };
  const contextId = recordOf(await channel.command("Page.createIsolatedWorld", world))?.executionContextId;
  return Number.isSafeInteger(contextId) ? (contextId as number) : null;
}
