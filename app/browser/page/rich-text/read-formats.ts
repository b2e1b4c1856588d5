import type { readFormats as ReadFormats, RichLine } from "./rich-text.js";

export const readFormats: typeof ReadFormats = (make, editor) => {
  const PARTS = [
    ["link", "a[href]"],
    ["bold", "b, strong"],
    ["italic", "i, em"],
    ["picture", "img"],
  ] as const;
  const lines = make.readLines(editor).filter((line) => !line.isFixed);
  const endsBelow = (line: RichLine | undefined, part: Element) => {
    const end = line?.letters.at(-1)?.node;
    return end && part.compareDocumentPosition(end) & Node.DOCUMENT_POSITION_FOLLOWING;
  };
  const parts = PARTS.flatMap(([name, tags]) => {
    // Both stand in the order of the page, and a long text has many of both.
    let at = 0;
    return (
      [...editor.querySelectorAll(tags)]
        // Icons and smileys may be drawn as well.
        .filter((part) => part.textContent.trim() || part.clientHeight > 32)
        .map((part) => {
          while (lines[at + 1] && !endsBelow(lines[at], part)) at++;
          return { line: lines[at], format: { name, words: part.textContent.trim() } };
        })
    );
  });
  return lines.map((line) => {
    const own = /text|cell/.test(line.kind) ? [] : [{ name: line.kind, words: line.text }];
    const inside = parts.filter((part) => part.line === line).map((part) => part.format);
    return { text: line.text, formats: [...own, ...inside] };
  });
};
