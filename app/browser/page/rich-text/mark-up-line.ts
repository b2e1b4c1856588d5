import type { markUpLine as MarkUpLine } from "./rich-text.js";

export const markUpLine: typeof MarkUpLine = (text, isItem, beside, isBelow) => {
  const item = beside.letters[0]?.node.parentElement?.closest("li");
  const list = document.createElement(item?.parentElement?.localName ?? "ul");
  const makeItem = () => {
    const made = document.createElement("li");
    // Some editors note at the item itself what kind of list it is in. With the id of the old item, this one would be a part of it.
    for (const { name, value } of item?.attributes ?? [])
      if (!/\bid$/.test(name)) made.setAttribute(name, value);
    return made;
  };
  const line = isItem ? makeItem() : document.createElement("p");
  line.textContent = text;
  // Editors join the first or last block with the one beside it.
  list.append(makeItem());
  if (isItem) list[isBelow ? "append" : "prepend"](line);
  if (isItem) return list.outerHTML;
  return isBelow ? list.outerHTML + line.outerHTML : line.outerHTML + list.outerHTML;
};
