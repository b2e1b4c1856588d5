import type { nameOfOption as NameOfOption } from "./choose.js";

export const nameOfOption: typeof NameOfOption = (option) => {
  // biome-ignore lint/performance/useDomNodeTextContent: only what is rendered has lines.
  const lines = (option as HTMLElement).innerText.split("\n").map((line) => line.replace(/\s+/g, " ").trim());
  const [first = "", second = ""] = lines.filter((line) => /[\p{L}\p{N}]/u.test(line));
  const isInitials = first.length < 3 && [...first].every((letter) => second.includes(letter));
  return isInitials ? second : first;
};
