import type { isUnchosen as IsUnchosen } from "./write.js";

export const isUnchosen: typeof IsUnchosen = (next) => {
  const field = document.activeElement;
  const isOpen = field instanceof HTMLInputElement && field.ariaExpanded === "true" && field !== next;
  if (!isOpen || !field.value) return false;
  const marked = document.getElementById(field.getAttribute("aria-activedescendant") ?? "");
  const list = marked?.closest("[role=listbox], [role=menu]");
  // Some lists are there only for screen readers, and the mouse has another one beside them.
  if (!marked || !list?.clientHeight || list.contains(next)) return false;
  if (marked.matches("[aria-selected=true], [aria-checked=true]")) return false;
  const read = (words: string) => words.replace(/\s+/g, " ").trim().toLowerCase();
  // biome-ignore lint/performance/useDomNodeTextContent: beside the name may stand initials, or a department.
  return marked.innerText.split("\n").map(read).includes(read(field.value));
};
