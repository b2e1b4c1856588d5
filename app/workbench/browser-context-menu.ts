import type { MenuRequest } from "../platform/pages.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** The menu of a browser tab, whose every action applies to that tab. */
export function showBrowserContextMenu(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _request: MenuRequest,
): void {}
