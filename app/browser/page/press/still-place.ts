import type { stillPlaceOf as StillPlaceOf } from "./press.js";

export const stillPlaceOf: typeof StillPlaceOf = (element) => {
  const { bottom, left, right, top } = element.getBoundingClientRect();
  const isInView = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
  const isLocked = element.matches(":disabled, [aria-disabled=true]");
  // A frame has places of its own.
  if (window !== window.top || !isInView || isLocked) return null;
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  if (!element.contains((element.getRootNode() as Document | ShadowRoot).elementFromPoint(x, y))) return null;
  const moves = ({ effect, playState }: Animation) =>
    playState === "running" && (effect as KeyframeEffect).target?.contains(element);
  return document.getAnimations().some(moves) ? null : { x, y };
};
