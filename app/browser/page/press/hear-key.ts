import type { hearKey as HearKey } from "./press.js";

export const hearKey: typeof HearKey = () => {
  const heard: Event[] = [];
  const note = (event: Event) => heard.push(event);
  // The page may let nobody hear of the keys that it takes.
  addEventListener("keydown", note, { capture: true });
  return () => {
    removeEventListener("keydown", note, { capture: true });
    return heard.some(({ defaultPrevented }) => defaultPrevented);
  };
};
