import type { makeRoomForList as MakeRoomForList } from "./write.js";

export const makeRoomForList: typeof MakeRoomForList = (field) => {
  /** What the first lines of a list take. */
  const ROOM_PX = 60;
  const missingRoom = () => field.getBoundingClientRect().bottom + ROOM_PX - innerHeight;
  const overflowOf = (each: Element) => getComputedStyle(each).overflowY;
  // What only a script can scroll stays as it is.
  const isPageHeld = [document.documentElement, document.body].some((each) => overflowOf(each) === "hidden");
  for (let around: Element | null = field; around && missingRoom() > 0; ) {
    // Nothing around it moves a field that is fixed there, like the one of a chat.
    if (/fixed|sticky/.test(getComputedStyle(around).position)) return;
    const canScroll =
      around === document.scrollingElement ? !isPageHeld : /auto|scroll/.test(overflowOf(around));
    if (canScroll) around.scrollBy({ top: missingRoom(), behavior: "instant" });
    around = Reflect.get(Node.prototype, "parentElement", around);
  }
};
