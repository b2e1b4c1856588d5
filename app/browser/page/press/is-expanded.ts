import type { isExpanded as IsExpanded } from "./press.js";

export const isExpanded: typeof IsExpanded = (element) => {
  // A bar at the side may open as a whole, but its buttons don't close it.
  const control = element.closest("a, button, [role]");
  return control?.ariaExpanded === "true";
};
