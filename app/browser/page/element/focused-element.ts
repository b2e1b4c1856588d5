import type { focusedElement as FocusedElement } from "./element.js";

export const focusedElement: typeof FocusedElement = () => {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
};
