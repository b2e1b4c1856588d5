import type { planPress as PlanPress, PressStep } from "./press.js";

export const planPress: typeof PlanPress = (make, element, { after, isPlain, step }) => {
  // The page may draw it anew under the mouse.
  if (!element.isConnected)
    return { next: "mouse", at: null, isAgain: false, isCovered: false, isOpen: false };
  const mayRestThere = () => element.matches(":hover") || make.isUnderMenu(element);
  const steps: readonly (readonly [PressStep, () => unknown])[] = [
    ["field", () => make.leaveField(element)],
    ["panel", () => make.isUnderPanel(make, element)],
    ["menu", () => make.coverOver(element)],
    ["place", () => make.clickPlaceOf(element)],
    ["row", () => make.rowOfHidden(element)],
    ["hint", () => make.freePlaceIn(make, element) && mayRestThere()],
  ];
  const done = steps.findIndex(([name]) => name === after);
  const [next] = steps.slice(done + 1).find(([, isNeeded]) => isNeeded()) ?? [];
  if (next) return { next };
  if (isPlain && make.isOutOfSight(element)) return { next: "key" };

  const isAgain = isPlain && make.isPressedAgain(element, step);
  const isCovered = make.freePlaceIn(make, element) !== undefined;
  const isOpen = make.isExpanded(element);
  return { next: "mouse", at: make.stillPlaceOf(element), isAgain, isCovered, isOpen };
};
