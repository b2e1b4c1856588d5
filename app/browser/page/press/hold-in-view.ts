import type { holdInView as HoldInView } from "./press.js";

/**
 * The automation client waits until an element stands still, and only then brings it into view. A button that pulses never does.
 * Its animations get next to no speed for a moment: were they paused, the page could no longer pause them itself. Those that end
 * go on, as pages wait for them.
 */
export const holdInView: typeof HoldInView = (element) => {
  const speeds = new Map<Animation, number>();
  // With a speed of 0, the engine shows no animation at all once the page pauses it, as many pages do under the mouse.
  const still = 1e-12;

  // As the tree is shown. A form answers with its own fields: with one that is called parentNode, the way up would go round in circles.
  const parentOf = (inner: Element): Element | null => {
    const parent = Reflect.get(Node.prototype, "parentNode", inner);
    const slot = Reflect.get(Element.prototype, "assignedSlot", inner);
    return slot ?? (parent instanceof ShadowRoot ? parent.host : parent instanceof Element ? parent : null);
  };
  const endlessAnimations = () => {
    const found: Animation[] = [];
    for (let each: Element | null = element; each; each = parentOf(each)) found.push(...each.getAnimations());
    return found.filter(
      ({ effect, playbackRate }) =>
        playbackRate !== still && effect?.getComputedTiming().endTime === Number.POSITIVE_INFINITY,
    );
  };
  const isInReach = () => {
    const boxes = [...element.getClientRects()];
    const { height, left, top, width } =
      boxes.find((box) => box.width * box.height > 0) ?? element.getBoundingClientRect();
    const root = element.getRootNode() as Document | ShadowRoot;
    const there = root.elementsFromPoint(left + width / 2, top + height / 2);
    return there.some((each) => element.contains(each));
  };

  const release = () => {
    for (const [animation, speed] of speeds) {
      if (animation.playbackRate === still) animation.playbackRate = speed;
    }
    speeds.clear();
  };
  const hold = () => {
    const moving = endlessAnimations();
    if (moving.length + speeds.size === 0) return;
    // An element that blinks, or takes turns with others, would stay away if it were held now. So would one beyond the end of the page.
    if (!isInReach()) return release();
    for (const animation of moving) {
      speeds.set(animation, animation.playbackRate);
      animation.playbackRate = still;
    }
  };
  const letGo = () => {
    clearInterval(watch);
    release();
  };

  // Frames of other sites sleep while they are out of view, and nothing in them ever seems to stand still.
  if (window !== top || endlessAnimations().length > 0) {
    (element as Element & { scrollIntoViewIfNeeded(): void }).scrollIntoViewIfNeeded();
  }
  hold();
  // Some elements begin to move only under the mouse.
  const watch = setInterval(hold, 50);
  // If the call is cut off, the answer is never called. No call takes longer than this.
  setTimeout(letGo, 60_000);
  return letGo;
};
