import type { outlineFloats as OutlineFloats } from "./outline.js";

/** Buttons and prices at the end of a line are often written before it. So told, they would seem to belong to the line above. */
export const outlineFloats: typeof OutlineFloats = (words) => {
  /** A link or a component in a line may hold blocks, too. */
  const endsLine = (child: Node): child is Element => {
    if (!(child instanceof Element)) return false;
    if (!/^(inline|contents)/.test(words.styleOf(child).display)) return words.boxOf(child).height > 0;
    return child.localName === "br" || [...words.childrenOf(child)].some(endsLine);
  };
  /** Comments, scripts and what is hidden have words that nobody sees. */
  const showsWords = (child: Node) =>
    (child instanceof Element ? words.boxOf(child).height > 0 : child instanceof Text) &&
    words.isWords(child.textContent ?? "");
  /** A text or a title, however high. A list and an entry hold more: their buttons come first. */
  const isOneText = (line: Element) =>
    ![...words.childrenOf(line)].some((part) => endsLine(part) && !/^(br|h\d)$/.test(part.localName));

  return (element, children) => {
    const end = words.styleOf(element).direction === "rtl" ? "left" : "right";
    // Menus and texts are higher than a line, on a phone much fills it, a picture comes before its text, and code has many lines.
    const isAtEnd = (child: Node): child is Element =>
      child instanceof Element &&
      words.styleOf(child).float === end &&
      words.boxOf(child).height < 50 &&
      words.boxOf(child).width < 0.8 * words.boxOf(element).width &&
      !child.matches("img, pre *");
    if (!children.some(isAtEnd)) return children;
    const told: Node[] = [];
    const atEnd: Element[] = [];
    /** Nothing stands above that what comes next could belong to. */
    let isFirst = true;
    let isBegun = false;
    const endLine = () => told.push(...atEnd.splice(0));
    const isBeside = (line: Element, float: Element) => {
      const { marginTop, paddingTop } = words.styleOf(line);
      const { top } = words.boxOf(line);
      const { bottom, top: floatTop } = words.boxOf(float);
      // High buttons reach down to the next line, and titles keep some distance.
      const isNear = isFirst || top + Number.parseFloat(paddingTop) < bottom + 15;
      return isNear && top - Number.parseFloat(marginTop) < Math.min(bottom, floatTop + 10);
    };
    /** What is hidden or stands in a line can't clear, except for a line break. */
    const clears = (child: Node): child is Element =>
      child instanceof Element &&
      [end, "both"].includes(words.styleOf(child).clear) &&
      (child.localName === "br" || !/^(inline|none)/.test(words.styleOf(child).display));
    for (const child of children) {
      // Behind words, it is where it belongs, as fields are behind their labels.
      if (!isBegun && isAtEnd(child)) {
        atEnd.push(child);
        continue;
      }
      const isBelow = clears(child);
      isFirst ||= isBelow;
      const isEnd = isBelow || endsLine(child);
      const isAfter = isEnd && !isBelow && atEnd[0] && isBeside(child, atEnd[0]) && isOneText(child);
      if (isEnd && !isAfter) endLine();
      told.push(child);
      isFirst &&= !showsWords(child);
      if (isEnd) endLine();
      isBegun = !isEnd && (isBegun || showsWords(child));
    }
    endLine();
    return told;
  };
};
