import type { markUpLine as MarkUpLine } from "../../in-page.js";

export const markUpLine: typeof MarkUpLine = (text, isItem, beside, isBelow) => {
  const oldList = beside.letters[0]?.node.parentElement?.closest("ul, ol");
  const list = document.createElement(oldList?.localName ?? "ul");
  const line = document.createElement(isItem ? "li" : "p");
  line.textContent = text;
  // Editors join the first or last block with the one beside it.
  list.append(document.createElement("li"));
  if (!isItem) return list.outerHTML + line.outerHTML;
  list[isBelow ? "append" : "prepend"](line);
  return list.outerHTML;
};
