import type { leaveField as LeaveField } from "../in-page.js";

/** The automation client waits for the button, which the form may enable only when its last field has lost the focus. */
export const leaveField: typeof LeaveField = (button) => {
  if (button.matches(":disabled, [aria-disabled=true]"))
    (document.activeElement as HTMLElement | null)?.blur();
};
