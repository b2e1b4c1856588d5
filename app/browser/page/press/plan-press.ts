import type { planPress as PlanPress, PressStep } from "./press.js";

export const planPress: typeof PlanPress = (make, element, { after, isPlain, step }) => {
  // The page may draw it anew under the mouse.
  if (!element.isConnected) return { next: "mouse", at: null, isAgain: false, isOpen: false };
  const steps: readonly (readonly [PressStep, () => unknown])[] = [
    ["field", () => make.leaveField(element)],
    ["menu", () => make.coverOver(element)],
    ["place", () => make.clickPlaceOf(element)],
    ["row", () => make.rowOfHidden(element)],
  ];
  const done = steps.findIndex(([name]) => name === after);
  const [next] = steps.slice(done + 1).find(([, isNeeded]) => isNeeded()) ?? [];
  if (next) return { next };
  if (isPlain && make.isOutOfSight(element)) return { next: "key" };

  const stillPlace = () => {
    const { bottom, left, right, top } = element.getBoundingClientRect();
    const isInView = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
    // A frame has places of its own.
    if (window !== window.top || !isInView) return null;
    const [x, y] = [(left + right) / 2, (top + bottom) / 2];
    if (!element.contains((element.getRootNode() as Document | ShadowRoot).elementFromPoint(x, y)))
      return null;
    const moves = ({ effect, playState }: Animation) =>
      playState === "running" && (effect as KeyframeEffect).target?.contains(element);
    return document.getAnimations().some(moves) ? null : { x, y };
  };
  const isAgain = isPlain && make.isPressedAgain(element, step);
  return { next: "mouse", at: stillPlace(), isAgain, isOpen: make.isExpanded(element) };
};
