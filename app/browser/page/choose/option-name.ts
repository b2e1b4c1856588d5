import type { nameOfOption as NameOfOption } from "./choose.js";

export const nameOfOption: typeof NameOfOption = (option) => {
  // biome-ignore lint/performance/useDomNodeTextContent: only what is rendered has lines.
  const lines = (option as HTMLElement).innerText.split("\n").map((line) => line.replace(/\s+/g, " ").trim());
  return lines.find((line) => /[\p{L}\p{N}]{3}/u.test(line)) ?? lines.find(Boolean) ?? "";
};
