import type { isUnderMenu as IsUnderMenu } from "./press.js";

export const isUnderMenu: typeof IsUnderMenu = (element) => {
  if (!element.isConnected) return false;
  const { height, left, top, width } = element.getBoundingClientRect();
  const root = element.getRootNode() as Document | ShadowRoot;
  let cover = root.elementFromPoint(left + width / 2, top + height / 2);
  if (element.contains(cover)) return false;
  // What holds both, like the row of a table, may show the element only under the mouse.
  while (cover && !cover.contains(element)) {
    if (cover.matches(":hover")) return true;
    cover = cover.parentElement;
  }
  return false;
};
