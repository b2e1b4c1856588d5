import type { findChange as FindChange } from "./rich-text.js";

export const findChange: typeof FindChange = ({ letters, text }, wanted) => {
  /** What differs between two lines, if it stands in one piece. New words take one format, so they can't replace letters of several. */
  const changeTo = (line: string) => {
    const [was, is] = [[...text], [...line]];
    const least = Math.min(was.length, is.length);
    let start = 0;
    while (start < least && was[start] === is[start]) start++;
    let end = 0;
    while (end < least - start && was.at(-1 - end) === is.at(-1 - end)) end++;
    // New words take letters beside them along, so that there is something to write over.
    const sides = [
      [start - 2, end],
      [start - 1, end],
      [start, end - 1],
    ];
    if (is[start] === " ") sides.reverse();
    for (const [first = 0, last = 0] of start + end < was.length ? [[start, end]] : sides) {
      if (first < 0 || last < 0) continue;
      const [from = "", to = ""] = [was, is].map((each) => each.slice(first, each.length - last).join(""));
      const at = was.slice(0, first).join("").length;
      const range = letters.slice(at, at + from.length);
      const isEditable = range.length > 0 && range.every(({ node }) => node.parentElement?.isContentEditable);
      if (isEditable && (!to || range.every(({ node }) => node === range[0]?.node)))
        return { at, size: from.length, to };
    }
    return null;
  };
  /** The old line with only the first of all changes, up to the next part that both lines have. */
  const withFirstChange = (part: RegExp) => {
    const [was = [], is = []] = [text, wanted].map((each) => each.match(/[\p{L}\p{M}\p{N}]+|./gu) ?? []);
    const start = is.findIndex((word, each) => word !== was[each]);
    for (let size = 1; start >= 0 && size < 40; size++) {
      for (let skipped = 0; skipped <= size; skipped++) {
        const [left, right] = [start + skipped, start + size - skipped];
        if (part.test(was[left] ?? "") && was[left] === is[right])
          return [...is.slice(0, right), ...was.slice(left)].join("");
      }
    }
    return wanted;
  };
  // Two blanks alone don't say which words belong together.
  return changeTo(wanted) ?? changeTo(withFirstChange(/\S/)) ?? changeTo(withFirstChange(/./));
};
