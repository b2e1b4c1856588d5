import type { AppWindow } from "../platform/windows.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRectRequest } from "./native-workbench-surface-contract.ts";
import type { NativeWorkbenchResult } from "./surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

const GONE: NativeWorkbenchResult = {
  ok: false,
  message: "The native Workbench surface no longer exists.",
};

export function setSurfaceRect(
  _manager: NativeWorkbenchSurfaceManager,
  _request: NativeWorkbenchSurfaceRectRequest,
): NativeWorkbenchResult {
  return { ...GONE, code: "TARGET_NOT_FOUND" };
}

export function activateSurface(
  _manager: NativeWorkbenchSurfaceManager,
  _surfaceId: string,
): NativeWorkbenchResult {
  return GONE;
}

export function hideRecord(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): void {}

export function setPhysicalVisibility(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _visible: boolean,
): void {}

export function leaveBrowserFullscreen(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): void {}

export function reapplyActiveBounds(_manager: NativeWorkbenchSurfaceManager, _owner: AppWindow): void {}

export function hideOwnedViews(_manager: NativeWorkbenchSurfaceManager, _owner: AppWindow): void {}

export function ownerCanShowSurfaces(
  { ownerHtmlFullscreenWindows, unresponsiveWindows }: NativeWorkbenchSurfaceManager,
  owner: AppWindow,
): boolean {
  return (
    !owner.isDestroyed &&
    !unresponsiveWindows.has(owner) &&
    !ownerHtmlFullscreenWindows.has(owner) &&
    owner.isVisible &&
    !owner.isMinimized
  );
}
