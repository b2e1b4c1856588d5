import type { placeInPage as PlaceInPage } from "./drag.js";

export const placeInPage: typeof PlaceInPage = async (element) => {
  const look = () => {
    let { x, y } = element.getBoundingClientRect();
    for (let each = element.parentElement; each; each = each.parentElement) {
      x += each.scrollLeft;
      y += each.scrollTop;
    }
    return { x, y };
  };
  let place = look();
  for (let frames = 0; frames < 20; frames++) {
    await new Promise<void>((resolve) => {
      requestAnimationFrame(() => setTimeout(resolve));
      // A page that nobody sees may draw no frames.
      setTimeout(resolve, 50);
    });
    const before = place;
    place = look();
    if (Math.hypot(place.x - before.x, place.y - before.y) < 0.1) break;
  }
  return place;
};
