import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** Serves one HTML artifact from memory, inside a partition of its own. */
export async function configureLegacySession(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _bytes: Uint8Array,
  _allowRemoteResources: boolean,
): Promise<void> {
  throw new Error("HTML artifacts are not available in this version.");
}

/** The partition's document ends with the surface. */
export function releaseLegacySession(_record: NativeWorkbenchSurfaceRecord): void {}
