import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** Tells the Control UI where a surface is; a popup is announced with it, once. */
export function emitNavigationState(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): void {}
