import type { isExpanded as IsExpanded } from "./press.js";

export const isExpanded: typeof IsExpanded = (element) => {
  const opener = element.closest("[aria-expanded], [role=menuitem]");
  return opener?.getAttribute("aria-expanded") === "true";
};
