import type { isExpanded as IsExpanded } from "./press.js";

export const isExpanded: typeof IsExpanded = (element) => {
  // A bar at the side may open as a whole, but its buttons don't close it. The link in an entry of a menu closes the entry.
  const control = element.closest("a, button, [aria-expanded], [role]");
  return (control?.ariaExpanded ?? control?.closest("[role=menuitem]")?.ariaExpanded) === "true";
};
