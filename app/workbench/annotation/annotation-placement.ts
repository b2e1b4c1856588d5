/** Where the editor stands: beside the element that it is about, inside the surface, in the pixels of the window. */
import type { Bounds } from "../../platform/events.ts";
import {
  NATIVE_WORKBENCH_ANNOTATION_OVERLAY_HEIGHT,
  NATIVE_WORKBENCH_ANNOTATION_OVERLAY_WIDTH,
} from "./native-workbench-annotation-contract.ts";

export interface Box {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export type PlacementSide = "right" | "left" | "below" | "above" | "inside";

export interface CardRequest {
  readonly anchor: Box;
  readonly viewport: Box;
  readonly width: number;
  readonly height: number;
  /** Where the card stood before. It stays there as long as it can. */
  readonly preferredSide?: PlacementSide;
}

/** Between the card and its element, and between the card and the surface's edge. */
const GAP = 8;
/** Room for a note of some lines, so that the card need not change sides while it grows. */
const GROWN_HEIGHT = 180;

/**
 * Places the editor that grows. It covers its element only when there is no room on any side; when the element has left the view,
 * the editor stays at the edge where it went.
 */
export function placeAnnotationCard({
  anchor,
  height,
  preferredSide,
  viewport,
  width,
}: CardRequest): Box & { readonly side: PlacementSide } {
  const right = viewport.left + viewport.width;
  const bottom = viewport.top + viewport.height;
  const seen = {
    left: clamp(anchor.left, viewport.left, right),
    top: clamp(anchor.top, viewport.top, bottom),
    right: clamp(anchor.left + anchor.width, viewport.left, right),
    bottom: clamp(anchor.top + anchor.height, viewport.top, bottom),
  };
  const room = {
    right: right - seen.right,
    left: seen.left - viewport.left,
    below: bottom - seen.bottom,
    above: seen.top - viewport.top,
  };
  const fits = (side: PlacementSide, least: number) =>
    side === "right" || side === "left"
      ? room[side] >= width + 2 * GAP
      : side !== "inside" && room[side] >= least + 2 * GAP;
  const sides = ["right", "left", "below", "above"] as const;
  const side =
    (preferredSide && fits(preferredSide, height) ? preferredSide : undefined) ??
    sides.find((one) => fits(one, Math.max(height, GROWN_HEIGHT))) ??
    sides.find((one) => fits(one, height)) ??
    "inside";

  const places = {
    right: { left: seen.right + GAP, top: seen.top },
    left: { left: seen.left - GAP - width, top: seen.top },
    below: { left: seen.left, top: seen.bottom + GAP },
    above: { left: seen.left, top: seen.top - GAP - height },
    inside: { left: seen.right - GAP - width, top: seen.bottom - GAP - height },
  };
  const card = { width: Math.min(width, viewport.width), height: Math.min(height, viewport.height) };
  return {
    left: within(places[side].left, viewport.left, viewport.width, card.width),
    top: within(places[side].top, viewport.top, viewport.height, card.height),
    ...card,
    side,
  };
}

/** Keeps the gap to both edges where there is room for it. */
function within(place: number, start: number, length: number, own: number): number {
  const gap = Math.min(GAP, (length - own) / 2);
  return clamp(place, start + gap, start + length - own - gap);
}

/** Places the fixed card of version 1: to the right of the element, else to its left. */
export function placeFixedCard({ height, left, top, width }: Box, surface: Bounds): Bounds {
  const cardWidth = NATIVE_WORKBENCH_ANNOTATION_OVERLAY_WIDTH;
  const cardHeight = NATIVE_WORKBENCH_ANNOTATION_OVERLAY_HEIGHT;
  const surfaceRight = surface.x + surface.width;
  const surfaceBottom = surface.y + surface.height;
  let x = left + width + GAP;
  if (x + cardWidth > surfaceRight) x = left - cardWidth - GAP;
  if (x < surface.x) x = surfaceRight - cardWidth;
  const y = top + cardHeight > surfaceBottom ? top + height - cardHeight : top;
  return {
    x: Math.round(clamp(x, surface.x, surfaceRight - cardWidth)),
    y: Math.round(clamp(y, surface.y, surfaceBottom - cardHeight)),
    width: Math.min(cardWidth, surface.width),
    height: Math.min(cardHeight, surface.height),
  };
}

/** The lower limit wins. */
function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
