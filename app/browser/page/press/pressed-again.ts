import type { isPressedAgain as IsPressedAgain } from "./press.js";

export const isPressedAgain: typeof IsPressedAgain = (element, step) => {
  const AGAIN_MS = 60_000;
  const CONTROL =
    "a, button, input, select, textarea, summary, label, canvas, [contenteditable]:not([contenteditable=false]), [role=button], [role=checkbox], [role=tab]";
  const world = globalThis as { __pellowmarshPressed?: { element: Element; step: number; at: number } };
  const { __pellowmarshPressed: last } = world;
  const isAgain =
    last?.element === element &&
    last.step === step - 1 &&
    performance.now() < last.at + AGAIN_MS &&
    !element.closest(CONTROL) &&
    !/pointer|text/.test(getComputedStyle(element).cursor);
  world.__pellowmarshPressed = isAgain ? undefined : { element, step, at: performance.now() };
  return isAgain;
};
