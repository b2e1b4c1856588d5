import type { watchPresses as WatchPresses } from "./press.js";

/** What a key presses is clicked too, and so is the button that sends a form when the Enter key is pressed in a field. */
export const watchPresses: typeof WatchPresses = () => {
  const pressedAt = new WeakMap<EventTarget, number>();
  const remember = (target: EventTarget) => pressedAt.set(target, Date.now());
  // These elements hold too much to be what was meant.
  const isMeant = (target: EventTarget) => target instanceof Element && !target.matches("html, body, form");
  addEventListener("click", (event) => event.composedPath().filter(isMeant).forEach(remember), true);
  addEventListener("submit", ({ target }) => target && remember(target), true);

  return (element, point, since) => {
    const met = element ?? (point ? document.elementFromPoint(point.x, point.y) : document.activeElement);
    const pressed = met?.closest("a, button, input, summary") ?? met;
    const { form } = (pressed ?? {}) as HTMLInputElement;
    return [pressed, form].some((each) => each && (pressedAt.get(each) ?? since) > since);
  };
};
