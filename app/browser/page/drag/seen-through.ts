import type { isSeenThrough as IsSeenThrough } from "./drag.js";

export const isSeenThrough: typeof IsSeenThrough = (element) => {
  const { height, left, top, width } = element.getBoundingClientRect();
  const right = Math.min(innerWidth, left + width);
  const bottom = Math.min(innerHeight, top + height);
  const root = element.getRootNode() as Document | ShadowRoot;
  const hit = root.elementFromPoint((Math.max(0, left) + right) / 2, (Math.max(0, top) + bottom) / 2);
  const grid = element.closest("[role=grid], [role=table], table:not([role=presentation])");
  return hit !== null && !element.contains(hit) && !hit.textContent?.trim() && grid?.contains(hit) === true;
};
