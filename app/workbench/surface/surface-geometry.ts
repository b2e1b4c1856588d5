/** Where a surface lies in the main window, from the rectangle that the Control UI measures in its page. */
import type { Bounds, Size } from "../../platform/events.ts";

/** Whole numbers or not, and not yet cut to the window. */
export interface SurfaceRect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** The system's own pixel ratio does not matter: only the Control UI's zoom lies between its pixels and the window's. */
export function nativeWorkbenchCssRectToDip(rect: SurfaceRect, zoom: number): SurfaceRect {
  const factor = Number.isFinite(zoom) && zoom > 0 ? zoom : 1;
  return {
    x: rect.x * factor,
    y: rect.y * factor,
    width: rect.width * factor,
    height: rect.height * factor,
  };
}

/** Whole pixels inside the window's content; null when nothing can be seen there. */
export function clampNativeWorkbenchSurfaceRect(rect: SurfaceRect, content: Size): Bounds | null {
  const contentWidth = Math.max(0, Math.floor(content.width));
  const contentHeight = Math.max(0, Math.floor(content.height));
  const x = within(Math.floor(rect.x), contentWidth);
  const y = within(Math.floor(rect.y), contentHeight);
  const width = within(Math.ceil(rect.width), contentWidth - x);
  const height = within(Math.ceil(rect.height), contentHeight - y);
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

function within(value: number, most: number): number {
  return Math.min(Math.max(0, value), most);
}
