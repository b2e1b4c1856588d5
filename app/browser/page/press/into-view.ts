import type { bringIntoView as BringIntoView } from "./press.js";

export const bringIntoView: typeof BringIntoView = (element) => {
  const { height, left, top, width } = element.getBoundingClientRect();
  const root = element.getRootNode() as Document | ShadowRoot;
  const there = root.elementsFromPoint(left + width / 2, top + height / 2);
  // Many menus close as soon as the page scrolls.
  if (there.some((each) => element.contains(each))) return;

  // A form answers with its own fields, which may be called parentElement or style.
  const parentOf = (inner: Element): Element | null => Reflect.get(Node.prototype, "parentElement", inner);
  // Where a page scrolls smoothly, the engine would only begin to.
  const smooth: [CSSStyleDeclaration, string][] = [];
  for (let around = parentOf(element); around; around = parentOf(around)) {
    const { style } = around as HTMLElement;
    const isSmooth = getComputedStyle(around).scrollBehavior === "smooth";
    // Editors draw anew what somebody changes in their text.
    const scrolls = around.scrollHeight > around.clientHeight || around.scrollWidth > around.clientWidth;
    if (isSmooth && scrolls && style instanceof CSSStyleDeclaration)
      smooth.push([style, style.scrollBehavior]);
  }
  for (const [style] of smooth) style.setProperty("scroll-behavior", "auto", "important");
  (element as Element & { scrollIntoViewIfNeeded(): void }).scrollIntoViewIfNeeded();
  for (const [style, own] of smooth) style.scrollBehavior = own;
  // Around a component, a box may still be on its way.
  element.scrollIntoView({ block: "nearest", behavior: "instant" });
};
