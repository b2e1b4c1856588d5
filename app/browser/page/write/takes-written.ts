import type { takesWritten as TakesWritten } from "./write.js";

export const takesWritten: typeof TakesWritten = (make) => {
  const field = make.focusedElement();
  const marked = document.getElementById(field?.getAttribute("aria-activedescendant") ?? "");
  if (!field || !marked) return false;
  return make.isWritten(make, marked, field) || document.querySelectorAll("[role=option]").length === 1;
};
