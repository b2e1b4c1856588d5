import type { drawnAnew as DrawnAnew } from "../in-page.js";

export const drawnAnew: typeof DrawnAnew = (element) => {
  if (element.isConnected) return null;
  /** From the element to what the page has taken away with it, which is mostly its row. */
  const gone: Element[] = [];
  for (let each: Element | null = element; each; each = each.parentElement) gone.push(each);
  const isSame = (one: Element | null, other: Element) =>
    one?.localName === other.localName && one.textContent === other.textContent;
  for (const under of [...document.querySelectorAll(":hover")].reverse()) {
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
