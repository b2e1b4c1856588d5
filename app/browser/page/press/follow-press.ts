import type { followPress as FollowPress } from "./press.js";

export const followPress: typeof FollowPress = (press, element) => {
  const before = element.getBoundingClientRect();
  const root = element.getRootNode() as Document | ShadowRoot;
  return () => {
    const { left, top } = element.getBoundingClientRect();
    const place = { x: press.clientX + left - before.left, y: press.clientY + top - before.top };
    const hit = root.elementFromPoint(place.x, place.y);
    // For a text in a slot, the engine names the component.
    const isReached = element.contains(hit) || hit === (root as ShadowRoot).host;
    return isReached && !element.closest(":disabled") ? place : null;
  };
};
