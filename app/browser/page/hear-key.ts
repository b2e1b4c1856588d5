import type { hearKey as HearKey } from "../in-page.js";

export const hearKey: typeof HearKey = () => {
  let isLeft = false;
  const note = ({ defaultPrevented }: Event) => {
    isLeft = !defaultPrevented;
  };
  addEventListener("keydown", note, { once: true });
  return () => isLeft;
};
