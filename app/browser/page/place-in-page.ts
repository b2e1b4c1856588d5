import type { placeInPage as PlaceInPage } from "../in-page.js";

export const placeInPage: typeof PlaceInPage = async (element) => {
  await new Promise<void>((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    // A page that nobody sees may draw no frames.
    setTimeout(resolve, 50);
  });
  let { x, y } = element.getBoundingClientRect();
  for (let each = element.parentElement; each; each = each.parentElement) {
    x += each.scrollLeft;
    y += each.scrollTop;
  }
  return { x, y };
};
