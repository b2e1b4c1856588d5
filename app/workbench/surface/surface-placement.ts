/**
 * Where surfaces are seen. The Control UI says what it wants; what is really shown follows from that and from the state of the
 * window, so that a hidden or hanging window changes nothing of what was asked. At most one surface is shown.
 */

import type { Bounds } from "../../platform/events.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRectRequest } from "../native-workbench-surface-contract.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import type { NativeWorkbenchResult } from "./surface-events.ts";
import { clampNativeWorkbenchSurfaceRect, nativeWorkbenchCssRectToDip } from "./surface-geometry.ts";

const GONE: NativeWorkbenchResult = {
  ok: false,
  message: "The native Workbench surface no longer exists.",
};

export function setSurfaceRect(
  manager: NativeWorkbenchSurfaceManager,
  { height, surfaceId, visible, width, x, y }: NativeWorkbenchSurfaceRectRequest,
): NativeWorkbenchResult {
  const record = manager.surfaces.get(surfaceId);
  if (!record || record.disposed) return { ...GONE, code: "TARGET_NOT_FOUND" };
  if (record.owner.isDestroyed) {
    manager.destroySurface(surfaceId).catch(() => {});
    return { ok: false, message: "The Pellowmarsh window is unavailable." };
  }
  record.requestedRect = { x, y, width, height };
  record.rect = resolveSurfaceRect(record);
  record.visibleRequested = visible && record.rect !== null;
  if (record.visibleRequested) activateRecord(record);
  else hideRecord(record);
  return { ok: true };
}

export function activateSurface(
  manager: NativeWorkbenchSurfaceManager,
  surfaceId: string,
): NativeWorkbenchResult {
  const record = manager.surfaces.get(surfaceId);
  if (!record || record.disposed) return GONE;
  record.visibleRequested = record.rect !== null;
  if (record.visibleRequested) activateRecord(record);
  return { ok: true };
}

function activateRecord(record: NativeWorkbenchSurfaceRecord): void {
  const { manager } = record;
  if (record.disposed || record.crashed || record.owner.isDestroyed || !record.rect) return;
  let hadKeyboard = false;
  for (const other of manager.surfaces.values()) {
    if (other === record) continue;
    hadKeyboard ||= other.contents.isFocused;
    hideRecord(other);
  }
  manager.activeSurfaceId = record.id;
  applyBounds(record);
  manager.emitBrowserFindState(record);
  setPhysicalVisibility(record, true);
  record.annotation.follow();
  // The keyboard stays where the user works: a page whose link has opened this one had it.
  if (hadKeyboard && record.view.isVisible) record.contents.focus();
}

function hideRecord(record: NativeWorkbenchSurfaceRecord): void {
  const { manager } = record;
  endBrowserFullscreen(record);
  const isAnnotated = record.annotation.isUnderway;
  // The Control UI still saves what was being written about this document.
  if (isAnnotated) record.workingPreview.noteWork();
  // All others are hidden again whenever the shown surface moves.
  if (isAnnotated || manager.activeSurfaceId === record.id) {
    record.annotation.cancel("surface-hidden");
  }
  // A late word about a surface that was replaced does not concern its successor.
  if (manager.activeSurfaceId === record.id && manager.surfaces.get(record.id) === record) {
    manager.activeSurfaceId = null;
  }
  setPhysicalVisibility(record, false);
}

/** The surface, and with it the editor of a note about it. */
export function setPhysicalVisibility(record: NativeWorkbenchSurfaceRecord, visible: boolean): void {
  setSurfaceVisibility(record, visible);
  const overlay = record.manager.annotationOverlays.get(record.owner);
  if (overlay?.binding?.record === record) overlay.view.isVisible = record.view.isVisible;
}

export function setSurfaceVisibility(record: NativeWorkbenchSurfaceRecord, visible: boolean): void {
  const { annotation, contents, navigation, owner, pointer, view } = record;
  const isAudible = visible && ownerCanShowSurfaces(record.manager, owner) && !navigation.error;
  const isShown = isAudible && !annotation.hidesPage;
  if (record.isMuted === isAudible) {
    record.isMuted = !isAudible;
    contents.setMuted(!isAudible);
  }
  view.isVisible = isShown;
  pointer?.sync();
  record.workingPreview.setVisible(isShown);
}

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

export function hideOwnedViews(manager: NativeWorkbenchSurfaceManager, owner: AppWindow): void {
  for (const record of manager.surfaces.values()) {
    if (record.owner === owner) setPhysicalVisibility(record, false);
  }
}

/** The page has to leave the whole screen, if it has it: the user needs the Control UI. */
export function endBrowserFullscreen(record: NativeWorkbenchSurfaceRecord): void {
  if (record.manager.htmlFullscreen?.record !== record) return;
  record.contents.runScript("document.exitFullscreen()").catch(() => {});
  leaveBrowserFullscreen(record);
}

/** Gives the window back to the Control UI, as it was before a tab's page took the whole screen. */
export function leaveBrowserFullscreen(record: NativeWorkbenchSurfaceRecord): void {
  const { manager } = record;
  const held = manager.htmlFullscreen;
  if (held?.record !== record) return;
  manager.htmlFullscreen = null;
  if (record.owner.isDestroyed) return;
  if (!held.ownerWasFullscreen) record.owner.setFullScreen(false);
  reapplyActiveBounds(manager, record.owner);
}

/** The window, its page's zoom or the page of the active surface has changed. */
export function reapplyActiveBounds(manager: NativeWorkbenchSurfaceManager, owner: AppWindow): void {
  const record = manager.activeSurface;
  if (!record || record.owner !== owner || !record.requestedRect || !record.visibleRequested) return;
  record.rect = resolveSurfaceRect(record);
  setPhysicalVisibility(record, applyBounds(record));
  record.annotation.follow();
}

/** Answers whether anything of the surface lies in the window. */
function applyBounds(record: NativeWorkbenchSurfaceRecord): boolean {
  const bounds = resolveEffectiveSurfaceRect(record);
  // A page that is hidden behind the Control UI's own full screen would lose its place when it is made smaller.
  if (bounds && !record.manager.ownerHtmlFullscreenWindows.has(record.owner)) record.view.bounds = bounds;
  return bounds !== null;
}

function resolveSurfaceRect({ owner, requestedRect }: NativeWorkbenchSurfaceRecord): Bounds | null {
  if (!requestedRect || owner.isDestroyed) return null;
  const rect = nativeWorkbenchCssRectToDip(requestedRect, owner.page.zoom);
  return clampNativeWorkbenchSurfaceRect(rect, owner.contentSize);
}

function resolveEffectiveSurfaceRect(record: NativeWorkbenchSurfaceRecord): Bounds | null {
  const { htmlFullscreen } = record.manager;
  if (!record.rect || record.owner.isDestroyed) return null;
  return htmlFullscreen?.record === record ? { x: 0, y: 0, ...record.owner.contentSize } : record.rect;
}
