import type { findHeard as FindHeard } from "../in-page.js";

/**
 * Where the page listens for a press by a property, as places among all elements of the document. Often nothing else tells that a row
 * can be pressed. Only the page's own script world knows, so its answer is no more than a hint: the page may have changed what is asked.
 */
export const findHeard: typeof FindHeard = () => {
  /**
   * React and Vue listen by themselves, and keep at the element what they call for it. What others keep there may answer by a script,
   * and then the engine gives up, as it does at a regular expression.
   */
  const isDrawingHeard = (element: Element) =>
    Reflect.ownKeys(element).some((key) => {
      const name = String(key);
      const isKept = name.startsWith("__reactProps") || name.includes("_vei");
      return isKept && (element as never as Record<PropertyKey, { onClick?: unknown }>)[key]?.onClick;
    });
  const drawings = [...document.getElementsByTagName("svg")].filter(isDrawingHeard);
  const all = document.getElementsByTagName("*");
  const places: number[] = [];
  let next = 0;
  for (let place = 0; place < all.length; place++) {
    const isDrawing = all[place] === drawings[next];
    if (isDrawing) next++;
    if (isDrawing || (all[place] as HTMLElement).onclick) places[places.length] = place;
  }
  return { count: all.length, places };
};
