import type { emptyColumnOf as EmptyColumnOf } from "./drag.js";

export const emptyColumnOf: typeof EmptyColumnOf = (named, card) => {
  const headings = "h1, h2, h3, h4, h5, h6, [role=heading]";
  const heading = named.matches(headings) ? named : named.querySelector(headings);
  const column = heading?.nextElementSibling;
  if (!heading || !column?.clientHeight || column.textContent?.trim()) return null;
  const isNamedOnly = heading.textContent?.trim() === named.textContent?.trim();
  const isLikeItsOwn = card.parentElement?.closest(`${heading.localName} + ${column.localName}`);
  return isNamedOnly && isLikeItsOwn ? column : null;
};
