import type { scrollContainers as ScrollContainers } from "./look.js";

/** What can scroll around the element, or around the point or the middle of the page: from the inside out, the document last. */
export const scrollContainers: typeof ScrollContainers = (element, point) => {
  const MAX_CONTAINERS = 8;
  const { x, y } = point ?? { x: innerWidth / 2, y: innerHeight / 2 };
  const containers: Element[] = [];
  // As the tree is shown. A form answers with its own fields: with one that is called parentNode, the way up would go round in circles.
  const parentOf = (inner: Element): Element | null => {
    const parent = Reflect.get(Node.prototype, "parentNode", inner);
    const slot = Reflect.get(Element.prototype, "assignedSlot", inner);
    return slot ?? (parent instanceof ShadowRoot ? parent.host : parent instanceof Element ? parent : null);
  };
  const elementAt = (root: Document | ShadowRoot): Element | null => {
    const found = root.elementFromPoint(x, y);
    return found?.shadowRoot && found.getRootNode() === root ? (elementAt(found.shadowRoot) ?? found) : found;
  };
  const { scrollingElement } = document;
  let current = element ?? elementAt(document);
  for (; current && containers.length < MAX_CONTAINERS; current = parentOf(current)) {
    const { clientHeight, clientWidth, scrollHeight, scrollWidth } = current;
    if (scrollWidth > clientWidth || scrollHeight > clientHeight) containers.push(current);
  }
  if (scrollingElement && !containers.includes(scrollingElement)) containers.push(scrollingElement);
  return containers.map((container) => {
    const id = container.getAttribute("id");
    return {
      scope: container === scrollingElement ? "document" : "element",
      tagName: container.localName,
      ...(id && id.length <= 120 && { id }),
      connected: container.isConnected,
      textDirection: getComputedStyle(container).direction === "rtl" ? "rtl" : "ltr",
      left: container.scrollLeft,
      top: container.scrollTop,
      width: container.scrollWidth,
      height: container.scrollHeight,
      clientWidth: container.clientWidth,
      clientHeight: container.clientHeight,
    };
  });
};
