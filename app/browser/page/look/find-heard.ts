import type { findHeard as FindHeard } from "./look.js";

/**
 * Where the page listens for a press by a property, as places among all elements of the document. Often nothing else tells that a row
 * can be pressed. Only the page's own script world knows, so its answer is no more than a hint: the page may have changed what is asked.
 */
export const findHeard: typeof FindHeard = () => {
  const MAX_ASKED = 50;
  const all = document.getElementsByTagName("*");
  /**
   * React and Vue listen by themselves, and keep at the element what they call for it, under the same name at each. What others keep
   * there may answer by a script, and then the engine gives up, as it does at a regular expression.
   */
  const isKept = (key: PropertyKey) => {
    const name = String(key);
    return name.startsWith("__reactProps") || name.includes("_vei");
  };
  const asked = document.querySelectorAll("body > * > *, button, input, li, svg, td");
  let kept: PropertyKey | undefined;
  for (let index = 0; index < MAX_ASKED && !kept; index++) {
    kept = Reflect.ownKeys(asked[index] ?? {}).find(isKept);
  }
  const places: number[] = [];
  for (let place = 0; place < all.length; place++) {
    // The engine checks each call for what it may change, so there is none here.
    const element = all[place] as never as Record<PropertyKey, Record<string, unknown> | undefined>;
    let isHeard: unknown = element.onclick;
    const calls = kept && element[kept];
    if (calls) isHeard ||= calls.onClick || calls.onContextMenu || calls.onContextmenu;
    if (isHeard) places[places.length] = place;
  }
  return { count: all.length, places };
};
