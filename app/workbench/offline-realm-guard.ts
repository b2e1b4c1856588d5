import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** Takes WebRTC away from every document of an offline preview. */
export async function installOfflineRealmGuard(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): Promise<void> {
  throw new Error("Offline previews are not available in this version.");
}
