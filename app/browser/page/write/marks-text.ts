import type { marksText as MarksText } from "./write.js";

export const marksText: typeof MarksText = (field) => {
  const isOpen = field instanceof HTMLInputElement && field.ariaExpanded === "true";
  if (!isOpen || !field.value) return false;
  const marked = document.getElementById(field.getAttribute("aria-activedescendant") ?? "");
  // Some lists are there only for screen readers, and the mouse has another one beside them.
  if (!marked?.closest("[role=listbox], [role=menu]")?.clientHeight) return false;
  if (marked.matches("[aria-selected=true], [aria-checked=true]")) return false;
  const read = (words: string) => words.replace(/\s+/g, " ").trim().toLowerCase();
  // biome-ignore lint/performance/useDomNodeTextContent: beside the name may stand initials, or a department.
  return marked.innerText.split("\n").map(read).includes(read(field.value));
};
