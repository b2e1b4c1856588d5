import type { markUpLine as MarkUpLine } from "./rich-text.js";

export const markUpLine: typeof MarkUpLine = (text, isItem, beside, isBelow) => {
  const block = beside.letters[0]?.node.parentElement?.closest("li, h1, h2, h3, h4, h5, h6");
  const copyBlock = () => {
    const copy = document.createElement(block?.localName ?? "p");
    // Some editors note at the item itself what kind of list it is in. With the id of the old item, this one would be a part of it.
    for (const { name, value } of block?.attributes ?? [])
      if (!/\bid$/.test(name)) copy.setAttribute(name, value);
    return copy;
  };
  const line = isItem ? copyBlock() : document.createElement("p");
  line.textContent = text;
  const join = (edge: string) => (isBelow ? edge + line.outerHTML : line.outerHTML + edge);
  const list = block?.localName === "li" ? block.parentElement?.localName : undefined;
  const inList = (items: string) => (list ? `<${list}>${items}</${list}>` : items);
  // Editors join the first or last block with the one beside it.
  const edge = copyBlock().outerHTML;
  return isItem ? inList(join(edge)) : join(inList(edge));
};
