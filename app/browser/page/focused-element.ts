import type { focusedElement as FocusedElement } from "../in-page.js";

export const focusedElement: typeof FocusedElement = () => {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
};
