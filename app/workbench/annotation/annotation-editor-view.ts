/**
 * The view in which the user writes a note: a page of our own over the annotated one, which can neither see nor touch it. A window
 * has one at most, used again for each note, and hidden while nobody writes.
 */

import { randomUUID } from "node:crypto";
import type { Bounds } from "../../platform/events.ts";
import type { Port } from "../../platform/ports.ts";
import type { Storage } from "../../platform/storage.ts";
import type { View } from "../../platform/views.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import { ownerCanShowSurfaces } from "../surface-placement.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import type { NativeWorkbenchAnnotationCandidate } from "./annotation-candidate.ts";
import { NATIVE_WORKBENCH_ANNOTATION_OVERLAY_HTML } from "./annotation-editor-page.ts";
import { type Box, type PlacementSide, placeAnnotationCard, placeFixedCard } from "./annotation-placement.ts";
import {
  clampEditorHeight,
  NATIVE_WORKBENCH_ANNOTATION_EDITOR_WIDTH,
} from "./native-workbench-annotation-contract.ts";

const CORNER_RADIUS = 14;
/** The system may take the keyboard away again while the view comes up. */
const FOCUS_RETRIES_MS = [0, 32, 96];

const OVERLAY_URL = `data:text/html;charset=utf-8,${encodeURIComponent(NATIVE_WORKBENCH_ANNOTATION_OVERLAY_HTML)}`;

/** One note that is being written. Whoever has waited compares it with the view's present one. */
export interface NativeWorkbenchAnnotationOverlayBinding {
  readonly annotationId: string;
  readonly port: Port;
  readonly record: NativeWorkbenchSurfaceRecord;
  readonly selectionId: string;
  readonly editorVersion: 1 | 2;
  /** As the editor of version 2 last reported it. */
  contentHeight: number;
  placementSide?: PlacementSide;
}

export interface NativeWorkbenchAnnotationOverlay {
  readonly owner: AppWindow;
  readonly previewSession: Storage;
  readonly view: View;
  /** The page has loaded, or never will. */
  readonly ready: Promise<void>;
  binding: NativeWorkbenchAnnotationOverlayBinding | null;
  disposed: boolean;
  focusTimer: (() => void) | null;
}

/** The window's view, made when there is none. */
export function annotationOverlayForOwner(
  manager: NativeWorkbenchSurfaceManager,
  owner: AppWindow,
): NativeWorkbenchAnnotationOverlay {
  const present = manager.annotationOverlays.get(owner);
  if (present && !present.disposed && !present.view.isDestroyed) return present;
  const { storages, views } = manager.options.platform;
  const previewSession = storages.openStorage(`pellowmarsh-annotation-overlay:${randomUUID()}`);
  previewSession.setRules({
    request: ({ kind, url }) => (kind === "mainFrame" && url === OVERLAY_URL ? "allow" : "cancel"),
    holdsPermission: () => false,
    asksPermission: async () => false,
    download: (item) => item.refuse(),
  });
  const view = views.createView({
    script: "editor",
    storage: previewSession,
    devTools: false,
    dialogs: { noticeForRepeated: "Repeated dialogs were blocked in the annotation editor." },
    spellCheck: true,
  });
  view.setCornerRadius(CORNER_RADIUS);
  view.isVisible = false;
  view.page.willNavigate.listen((request) => request.refuse());
  owner.addView(view);
  const ready = view.page.load(OVERLAY_URL);
  const overlay: NativeWorkbenchAnnotationOverlay = {
    ...{ owner, previewSession, view, ready },
    ...{ binding: null, disposed: false, focusTimer: null },
  };
  // Whoever asks next gets a new one.
  ready.catch(() => disposeAnnotationOverlay(manager, overlay));
  view.page.rendererGone.listen(() => {
    const { binding } = overlay;
    if (binding) {
      manager.failAnnotationOverlay(binding.record, binding.annotationId, "trusted-overlay-renderer-gone");
    }
    disposeAnnotationOverlay(manager, overlay);
  });
  manager.annotationOverlays.set(owner, overlay);
  return overlay;
}

/** Completes when nothing of the view is left, and never fails. */
export async function disposeAnnotationOverlay(
  manager: NativeWorkbenchSurfaceManager,
  overlay: NativeWorkbenchAnnotationOverlay,
): Promise<void> {
  if (overlay.disposed) return;
  overlay.disposed = true;
  const { owner, previewSession, view } = overlay;
  closeAnnotationOverlayBinding(overlay);
  if (manager.annotationOverlays.get(owner) === overlay) manager.annotationOverlays.delete(owner);
  owner.removeView(view);
  view.page.close({ askPage: false });
  await previewSession.clear();
}

export function closeAnnotationOverlayBinding(overlay: NativeWorkbenchAnnotationOverlay): void {
  const { binding, owner, view } = overlay;
  clearFocusTimer(overlay);
  // First of all: the end of the port must not pass for a channel that broke.
  overlay.binding = null;
  if (binding) {
    binding.port.close();
    // Unless the user has gone on to the page itself.
    if (!binding.record.contents.isFocused) owner.page.focus();
  }
  view.isVisible = false;
}

export function annotationOverlayBounds(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  candidate: NativeWorkbenchAnnotationCandidate,
): Bounds {
  // Where a page has the whole screen, that is not the place that the Control UI gave it.
  const surface = record.view.bounds;
  const { rect } = candidate.selection;
  const scaleX = surface.width / candidate.viewportWidth;
  const scaleY = surface.height / candidate.viewportHeight;
  const anchor: Box = {
    left: surface.x + rect.x * scaleX,
    top: surface.y + rect.y * scaleY,
    width: rect.width * scaleX,
    height: rect.height * scaleY,
  };
  const binding = manager.activeAnnotationOverlayBinding(record);
  if (binding?.editorVersion !== 2) return placeFixedCard(anchor, surface);
  const card = placeAnnotationCard({
    anchor,
    viewport: { left: surface.x, top: surface.y, width: surface.width, height: surface.height },
    width: NATIVE_WORKBENCH_ANNOTATION_EDITOR_WIDTH,
    height: clampEditorHeight(binding.contentHeight),
    preferredSide: binding.placementSide,
  });
  binding.placementSide = card.side;
  return {
    x: Math.round(card.left),
    y: Math.round(card.top),
    width: Math.floor(card.width),
    height: Math.floor(card.height),
  };
}

/** Puts the open editor of a surface where its element is now. A user who writes goes on writing. */
export function followAnnotatedElement(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): void {
  const overlay = manager.annotationOverlays.get(record.owner);
  const { annotationCandidate: candidate, annotationFallbackActive, rect } = record;
  if (overlay?.binding?.record !== record || !candidate || annotationFallbackActive || !rect) return;
  presentAnnotationOverlay(manager, overlay, annotationOverlayBounds(manager, record, candidate), true);
}

/** Changes only what differs: this runs ten times a second while somebody writes. */
export function presentAnnotationOverlay(
  manager: NativeWorkbenchSurfaceManager,
  overlay: NativeWorkbenchAnnotationOverlay,
  bounds: Bounds,
  preserveFocus: boolean,
): void {
  const { owner, view } = overlay;
  if (owner.isDestroyed || view.isDestroyed) return;
  const isVisible = ownerCanShowSurfaces(manager, owner);
  const hadFocus = preserveFocus && isVisible && view.page.isFocused;
  let hasChanged = false;
  const { height, width, x, y } = view.bounds;
  if (x !== bounds.x || y !== bounds.y || width !== bounds.width || height !== bounds.height) {
    view.bounds = bounds;
    hasChanged = true;
  }
  // Taking the view out drops its keyboard and what an input method has begun, so only when another one really covers it.
  const { views } = owner;
  if (views.slice(views.indexOf(view) + 1).some((above) => above.isVisible)) {
    owner.removeView(view);
    owner.addView(view);
    hasChanged = true;
  }
  if (view.isVisible !== isVisible) {
    view.isVisible = isVisible;
    hasChanged = true;
  }
  if (hadFocus && hasChanged && overlay.binding) focusAnnotationOverlay(manager, overlay, false);
}

/** Gives the editor the keyboard, and its window too unless that stays where it is. Ends with the present note. */
export function focusAnnotationOverlay(
  manager: NativeWorkbenchSurfaceManager,
  overlay: NativeWorkbenchAnnotationOverlay,
  activateOwner = true,
): void {
  const { application } = manager.options.platform;
  const { binding, owner, view } = overlay;
  clearFocusTimer(overlay);
  const attempt = (count: number) => {
    overlay.focusTimer = null;
    const isOpen = binding !== null && overlay.binding === binding && !overlay.disposed;
    if (!isOpen || owner.isDestroyed || !view.isVisible) return;
    if (!owner.isFocused) {
      if (!activateOwner) return;
      application.bringToFront();
      if (owner.isMinimized) owner.restore();
      owner.show();
      owner.focus();
    }
    view.page.focus();
    const delay = FOCUS_RETRIES_MS[count];
    if (delay === undefined) return;
    overlay.focusTimer = manager.options.clock.after(delay, () => attempt(count + 1));
  };
  attempt(0);
}

function clearFocusTimer(overlay: NativeWorkbenchAnnotationOverlay): void {
  overlay.focusTimer?.();
  overlay.focusTimer = null;
}
