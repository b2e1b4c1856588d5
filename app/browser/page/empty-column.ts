import type { emptyColumnOf as EmptyColumnOf } from "../in-page.js";

export const emptyColumnOf: typeof EmptyColumnOf = (named) => {
  const headings = "h1, h2, h3, h4, h5, h6, [role=heading]";
  const heading = named.matches(headings) ? named : named.querySelector(headings);
  const column = heading?.nextElementSibling;
  const isNamedOnly = heading?.textContent?.trim() === named.textContent?.trim();
  return column && isNamedOnly && column.clientHeight > 0 && !column.textContent?.trim() ? column : null;
};
