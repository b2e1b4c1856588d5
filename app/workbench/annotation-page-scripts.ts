/**
 * Functions that read an element for annotation, in a world that the page's own scripts cannot reach. They are kept as text
 * because they must stand alone: nothing that a compiler adds would be there. `this` is the element, or what was picked.
 */

/** Only elements of the top document itself have a place that can be found again. */
const IS_OURS = `window === window.top && this instanceof Element && this.isConnected && this.ownerDocument === document &&
    this.getRootNode() === document`;

/** The size without scrollbars would put the editor beside its element. */
const READ_PLACE = `const { x, y, width, height } = this.getBoundingClientRect();
  const place = { rect: { x, y, width, height }, viewportWidth: innerWidth, viewportHeight: innerHeight };`;

export const NATIVE_WORKBENCH_ANNOTATION_GEOMETRY_FUNCTION = `function () {
  if (!(${IS_OURS})) return { ok: false, reason: "unsupported-node" };
  ${READ_PLACE}
  return { ok: true, ...place };
}`;

export const NATIVE_WORKBENCH_ANNOTATION_SCROLL_FUNCTION = `function () {
  if (!(${IS_OURS})) return { ok: false, reason: "unsupported-node" };
  this.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  ${READ_PLACE}
  return { ok: true, ...place };
}`;

/** From whatever the user pointed at (text, "::before", something inside a component) to an element of the top document. */
export const NATIVE_WORKBENCH_ANNOTATION_NORMALIZE_FUNCTION = `function () {
  if (window !== window.top) return null;
  let node = this;
  for (let step = 0; step < 128; step += 1) {
    if (typeof CSSPseudoElement === "function" && node instanceof CSSPseudoElement) {
      node = node.element;
      continue;
    }
    if (!(node instanceof Node) || !node.isConnected || node.ownerDocument !== document) return null;
    if (node instanceof ShadowRoot) {
      node = node.host;
    } else if (!(node instanceof Element) || node.localName.startsWith("::")) {
      node = node.parentElement ?? (node.parentNode instanceof ShadowRoot ? node.parentNode : null);
    } else {
      const root = node.getRootNode();
      if (root === document) return node;
      if (!(root instanceof ShadowRoot)) return null;
      node = root.host;
    }
  }
  return null;
}`;

/** The path names the element by its place from the document element down, and is a selector that finds it again. */
export const NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION = `function () {
  if (!(${IS_OURS})) return { ok: false };
  const path = [];
  for (let element = this; element; element = element.parentElement) {
    if (path.length === 128) return { ok: false };
    let position = 1;
    for (let other = element.previousElementSibling; other; other = other.previousElementSibling) {
      if (other.localName === element.localName) position += 1;
    }
    path.unshift(CSS.escape(element.localName) + ":nth-of-type(" + position + ")");
  }
  const elementPath = path.join(" > ");
  ${READ_PLACE}
  return {
    ok: true,
    tagName: this.localName.toLowerCase(),
    elementPath,
    locatorHint: elementPath,
    selectionText: (this.innerText || this.textContent || "").slice(0, 4096),
    ...place,
  };
}`;

/** On the document element: the one element that a selector names, or null. */
export const FIND_ONLY_MATCH = `function (selector) {
  const matches = document.querySelectorAll(selector);
  return matches.length === 1 ? matches[0] : null;
}`;
