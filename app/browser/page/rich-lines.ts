import type { richLines as RichLines } from "../in-page.js";

export const richLines: typeof RichLines = (editor, text) => {
  const linesOf = (words: string) =>
    words
      .replaceAll("\u00a0", " ")
      .replace(/[\u200b\u2060\ufeff]/g, "")
      .split("\n")
      .map((line) => line.trimEnd())
      .filter(Boolean);
  const hasBreaks = () =>
    [...editor.querySelectorAll("br")].some((each) => each.previousSibling && each.nextSibling);
  const paragraphsOf = (words: string) => String(words.split(/\n\s*\n/).map((each) => linesOf(each).length));
  // biome-ignore lint/performance/useDomNodeTextContent: only what is rendered has lines.
  const shown = () => (editor as HTMLElement).innerText;
  return {
    wanted: linesOf(text),
    shown: () => linesOf(shown()),
    hasBreaks,
    hasJoined: () => text.includes("\n\n") && hasBreaks() && paragraphsOf(text) !== paragraphsOf(shown()),
  };
};
