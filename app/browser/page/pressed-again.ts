import type { isPressedAgain as IsPressedAgain } from "../in-page.js";

export const isPressedAgain: typeof IsPressedAgain = (element) => {
  const AGAIN_MS = 60_000;
  const CONTROL =
    "a, button, input, select, textarea, summary, label, canvas, [contenteditable], [role=button], [role=checkbox], [role=tab]";
  const world = globalThis as { __pellowmarshPressed?: { element: Element; at: number } };
  const { __pellowmarshPressed: last } = world;
  const isAgain =
    last?.element === element &&
    performance.now() < last.at + AGAIN_MS &&
    !element.closest(CONTROL) &&
    getComputedStyle(element).cursor !== "pointer";
  world.__pellowmarshPressed = isAgain ? undefined : { element, at: performance.now() };
  return isAgain;
};
