/**
 * Functions that read an element for annotation, in a world that the page's own scripts cannot reach. They are kept as text
 * because they must stand alone: nothing that a compiler adds would be there. `this` is the element, or what was picked.
 */

/**
 * In forms and documents, a field hides the property that has the same name, also in this world. A field that is called
 * "previousElementSibling" would send us round in circles. So these read the true properties.
 */
const READ_TRULY = `const read = (node, name) => Reflect.get(HTMLElement.prototype, name, node);
  const call = (node, name, ...own) => read(node, name).call(node, ...own);`;

/** Only elements of the top document itself have a place that can be found again. */
const IS_OURS = `window === window.top && this instanceof Element && read(this, "isConnected") &&
    read(this, "ownerDocument") === document && call(this, "getRootNode") === document`;

/**
 * Some components have no size themselves, open dialogs for example; then `picked`, the node inside that was clicked, tells the
 * place. The viewport's size without scrollbars would put the editor beside its element.
 */
const READ_PLACE = `const boxOf = (node) => call(node, "getBoundingClientRect");
  const inner = picked instanceof Text ? read(picked, "parentElement") : picked;
  const own = boxOf(this);
  const isSeen = (own.width > 0 && own.height > 0) || !(inner instanceof Element);
  const { x, y, width, height } = isSeen ? own : boxOf(inner);
  const place = { rect: { x, y, width, height }, viewportWidth: innerWidth, viewportHeight: innerHeight };`;

export const NATIVE_WORKBENCH_ANNOTATION_GEOMETRY_FUNCTION = `function (picked) {
  ${READ_TRULY}
  if (!(${IS_OURS})) return { ok: false, reason: "unsupported-node" };
  ${READ_PLACE}
  return { ok: true, ...place };
}`;

export const NATIVE_WORKBENCH_ANNOTATION_SCROLL_FUNCTION = `function (picked) {
  ${READ_TRULY}
  if (!(${IS_OURS})) return { ok: false, reason: "unsupported-node" };
  call(this, "scrollIntoView", { block: "center", inline: "center", behavior: "instant" });
  ${READ_PLACE}
  return { ok: true, ...place };
}`;

/** From whatever the user pointed at (text, "::before", something inside a component) to an element of the top document. */
export const NATIVE_WORKBENCH_ANNOTATION_NORMALIZE_FUNCTION = `function () {
  if (window !== window.top) return null;
  ${READ_TRULY}
  let node = this;
  for (let step = 0; step < 128; step += 1) {
    if (typeof CSSPseudoElement === "function" && node instanceof CSSPseudoElement) {
      node = node.element;
      continue;
    }
    if (!(node instanceof Node) || !read(node, "isConnected")) return null;
    if (read(node, "ownerDocument") !== document) return null;
    if (node instanceof ShadowRoot) {
      node = node.host;
    } else if (!(node instanceof Element) || read(node, "localName").startsWith("::")) {
      const parent = read(node, "parentNode");
      node = parent instanceof Element || parent instanceof ShadowRoot ? parent : null;
    } else {
      const root = call(node, "getRootNode");
      if (root === document) return node;
      if (!(root instanceof ShadowRoot)) return null;
      node = root.host;
    }
  }
  return null;
}`;

/** The path names the element by its place from the document element down, and is a selector that finds it again. */
export const NATIVE_WORKBENCH_ANNOTATION_INSPECT_FUNCTION = `function (picked) {
  ${READ_TRULY}
  if (!(${IS_OURS})) return { ok: false };
  const path = [];
  for (let element = this; element; element = read(element, "parentElement")) {
    if (path.length === 128) return { ok: false };
    const name = read(element, "localName");
    let position = 1;
    let other = element;
    while ((other = read(other, "previousElementSibling"))) {
      if (read(other, "localName") === name) position += 1;
    }
    path.unshift(CSS.escape(name) + ":nth-of-type(" + position + ")");
  }
  const elementPath = path.join(" > ");
  const text = (this instanceof HTMLElement && read(this, "innerText")) || read(this, "textContent") || "";
  ${READ_PLACE}
  return {
    ok: true,
    tagName: read(this, "localName").toLowerCase(),
    elementPath,
    locatorHint: elementPath,
    selectionText: text.slice(0, 4096),
    ...place,
  };
}`;

/** On the document element: the one element that a selector names, or null. */
export const FIND_ONLY_MATCH = `function (selector) {
  const matches = Document.prototype.querySelectorAll.call(document, selector);
  return matches.length === 1 ? matches[0] : null;
}`;
