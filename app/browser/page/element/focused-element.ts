import type { focusedElement as FocusedElement, hasFocus as HasFocus } from "./element.js";

export const focusedElement: typeof FocusedElement = () => {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
};

export const hasFocus: typeof HasFocus = (element) => element.matches(":focus-within");
