import type { Bounds, Size } from "../platform/events.ts";

/** Centred over the parent, and whole on the screen also when the parent is not. */
export function placeOverParent(parent: Bounds, size: Size, workArea: Bounds): Bounds {
  const along = (start: number, length: number, own: number, areaStart: number, areaLength: number) => {
    const centred = Math.round(start + (length - own) / 2);
    return Math.max(areaStart, Math.min(centred, areaStart + areaLength - own));
  };
  return {
    x: along(parent.x, parent.width, size.width, workArea.x, workArea.width),
    y: along(parent.y, parent.height, size.height, workArea.y, workArea.height),
    ...size,
  };
}
