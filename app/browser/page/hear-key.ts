import type { hearKey as HearKey } from "../in-page.js";

export const hearKey: typeof HearKey = () => {
  let isTaken = false;
  const note = ({ defaultPrevented }: Event) => {
    isTaken ||= defaultPrevented;
  };
  addEventListener("keydown", note);
  return () => {
    removeEventListener("keydown", note);
    return isTaken;
  };
};
