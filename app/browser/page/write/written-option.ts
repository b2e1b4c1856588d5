import type { isWritten as IsWritten, takesWritten as TakesWritten } from "./write.js";

export const isWritten: typeof IsWritten = (option, field) => {
  const read = (words: string) => words.replace(/\s+/g, " ").trim().toLowerCase();
  const text = read((field as HTMLInputElement).value);
  if (!text || option.matches("[aria-selected=true], [aria-checked=true]")) return false;
  // biome-ignore lint/performance/useDomNodeTextContent: beside the name may stand initials, or a department.
  return (option as HTMLElement).innerText.split("\n").map(read).includes(text);
};

export const takesWritten: typeof TakesWritten = (make) => {
  const field = make.focusedElement();
  const marked = document.getElementById(field?.getAttribute("aria-activedescendant") ?? "");
  if (!field || !marked) return false;
  return make.isWritten(marked, field) || document.querySelectorAll("[role=option]").length === 1;
};
