import type { marksText as MarksText } from "./write.js";

export const marksText: typeof MarksText = (field) => {
  const read = (words: string) => words.replace(/\s+/g, " ").trim().toLowerCase();
  const text = read((field as HTMLInputElement).value);
  const root = field.getRootNode() as Document | ShadowRoot;
  const marked = root.getElementById(field.getAttribute("aria-activedescendant") ?? "");
  // Some lists are there only for screen readers, and the mouse has another one beside them.
  if (!text || !marked?.closest("[role=listbox], [role=menu]")?.clientHeight) return false;
  if (marked.matches("[aria-selected=true], [aria-checked=true]")) return false;
  // biome-ignore lint/performance/useDomNodeTextContent: beside the name may stand initials, or a department.
  return marked.innerText.split("\n").map(read).includes(text);
};
