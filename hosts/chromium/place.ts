import type { Bounds, Size } from "../../app/platform/events.ts";

/** Places something in the middle of `over`, and whole within the area. What is larger shrinks. */
export function centred(size: Size, over: Bounds, area: Bounds): Bounds {
  const width = Math.min(size.width, area.width);
  const height = Math.min(size.height, area.height);
  const within = (start: number, areaStart: number, room: number) =>
    Math.max(areaStart, Math.min(Math.round(start), areaStart + room));
  return {
    x: within(over.x + (over.width - width) / 2, area.x, area.width - width),
    y: within(over.y + (over.height - height) / 2, area.y, area.height - height),
    width,
    height,
  };
}

/** The area that holds most of the bounds; the first one when none holds any. */
export function areaOf(bounds: Bounds, areas: readonly Bounds[]): Bounds {
  const shared = (start: number, length: number, otherStart: number, otherLength: number) =>
    Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart));
  const held = (area: Bounds) =>
    shared(bounds.x, bounds.width, area.x, area.width) * shared(bounds.y, bounds.height, area.y, area.height);
  return areas.reduce((best, area) => (held(area) > held(best) ? area : best));
}
