import type { drawnAnew as DrawnAnew } from "./press.js";

export const drawnAnew: typeof DrawnAnew = (element) => {
  if (element.isConnected) return null;
  /** From the element to what the page has taken away with it, which is mostly its row. */
  const gone: Element[] = [];
  for (let each: Element | null = element; each; each = each.parentElement) gone.push(each);
  const isSame = (one: Element | null, other: Element) =>
    one?.localName === other.localName && one.textContent === other.textContent;
  const hasWords = element.textContent?.trim();
  for (const under of [...document.querySelectorAll(":hover")].reverse()) {
    // The row may have got another icon, and the mouse be over the wrong one.
    if (!hasWords && !under.isEqualNode(element)) continue;
    let now: Element | null = under;
    const isDrawnAnew = gone.every((old) => {
      const isLike = isSame(now, old);
      now = now?.parentElement ?? null;
      return isLike;
    });
    if (isDrawnAnew) return under;
  }
  return null;
};
