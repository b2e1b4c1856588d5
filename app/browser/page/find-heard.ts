import type { findHeard as FindHeard } from "../in-page.js";

/**
 * Where the page listens to clicks at the element itself, by place in the document. Some tables show by nothing else that their cells
 * can be pressed. Only the page's own script world knows, so its answer is no more than a hint: the page may have changed what is asked.
 */
export const findHeard: typeof FindHeard = () => {
  /** Frameworks listen by themselves, and keep at the element what they call for it. */
  const isDrawingHeard = (element: Element) => {
    if (element.localName !== "svg") return false;
    const own = Object.getOwnPropertySymbols(element).map((key) => (element as never)[key]);
    return [...Object.values(element), ...own].some((kept) => kept?.onClick);
  };
  const all = document.getElementsByTagName("*");
  const places: number[] = [];
  for (let place = 0; place < all.length; place++) {
    const element = all[place] as HTMLElement;
    if (element.onclick || isDrawingHeard(element)) places[places.length] = place;
  }
  return { count: all.length, places };
};
