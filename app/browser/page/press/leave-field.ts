import type { leaveField as LeaveField } from "./press.js";

/**
 * The automation client waits for the button, which the form may enable only when its last field has lost the focus. But a menu that
 * loses the focus closes with all its entries, so only fields lose it here.
 */
export const leaveField: typeof LeaveField = (button) => {
  if (!button.matches(":disabled, [aria-disabled=true]")) return false;
  let focused = document.activeElement as HTMLElement | null;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement as HTMLElement;
  if (!focused?.matches("input, textarea, select, iframe") && !focused?.isContentEditable) return false;
  focused.blur();
  return true;
};
