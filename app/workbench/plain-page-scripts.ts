/**
 * Functions that run inside a page, in a world of their own, on an element or a list of elements. They are kept as text because
 * they must stand alone: nothing that a compiler adds would be there. `this` is what they are called on.
 */

/** The elements that say most about a page, in document order, as far as they are seen. */
export const FIND_ELEMENTS = `function () {
  const wanted = "a, button, input, textarea, select, summary, h1, h2, h3, p, label, [role], [contenteditable]";
  const isSeen = (element) => {
    const { width, height } = element.getBoundingClientRect();
    const { display, visibility } = getComputedStyle(element);
    return width > 0 && height > 0 && visibility !== "hidden" && display !== "none";
  };
  return [...this.querySelectorAll(wanted)].slice(0, 2400).filter(isSeen).slice(0, 160);
}`;

export const DESCRIBE_ELEMENTS = `function () {
  const describe = (element) => ({
    tagName: element.localName,
    role: element.getAttribute("role") || element.localName,
    name: (
      element.getAttribute("aria-label") || element.innerText || element.getAttribute("placeholder") || ""
    ).slice(0, 256),
    disabled: element.matches(":disabled") || element.getAttribute("aria-disabled") === "true",
  });
  return { text: (document.body?.innerText ?? "").slice(0, 24000), elements: this.map(describe) };
}`;

/**
 * Brings the element into view and waits until it stands still. Answers its centre and size, "gone", or "unavailable" when
 * nobody could click it.
 */
export const FIND_PLACE = `async function () {
  const isOurs = () => this.isConnected && this.ownerDocument === document;
  const isHidden = (element) => {
    const { display, opacity, visibility } = getComputedStyle(element);
    return display === "none" || visibility === "hidden" || visibility === "collapse" || Number(opacity) <= 0;
  };
  if (!isOurs()) return "gone";
  if (this.matches(":disabled") || this.getAttribute("aria-disabled") === "true") return "unavailable";
  this.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  let last = null;
  for (let reading = 0; reading < 8; reading += 1) {
    await new Promise((resolve) => setTimeout(resolve, 16));
    if (!isOurs()) return "gone";
    const box = this.getBoundingClientRect();
    const moved = !last || ["x", "y", "width", "height"].some((side) => Math.abs(box[side] - last[side]) > 0.5);
    last = box;
    if (moved) continue;
    for (let each = this; each; each = each.parentElement) if (isHidden(each)) return "unavailable";
    const left = Math.max(0, box.left), right = Math.min(innerWidth, box.right);
    const top = Math.max(0, box.top), bottom = Math.min(innerHeight, box.bottom);
    if (right <= left || bottom <= top) return "unavailable";
    const x = (left + right) / 2, y = (top + bottom) / 2;
    if (!this.contains(document.elementFromPoint(x, y))) return "unavailable";
    return { x, y, width: box.width, height: box.height };
  }
  return "unavailable";
}`;

/** Whether a press at this point still reaches the element. */
export const IS_REACHED_AT = `function (x, y) {
  const isEnabled = !this.matches(":disabled") && this.getAttribute("aria-disabled") !== "true";
  return this.isConnected && isEnabled && this.contains(document.elementFromPoint(x, y));
}`;

/**
 * Focuses the element. For "fill" it selects what is there, for "select" it chooses the option. Answers whether the element can
 * do that: inputs that do not take typed text would keep their value.
 */
export const PREPARE_ELEMENT = `function (action, text) {
  if (!this.isConnected || this.matches(":disabled")) return false;
  this.focus();
  if (action === "select") {
    if (this.localName !== "select" || ![...this.options].some((option) => option.value === text)) return false;
    this.value = text;
    this.dispatchEvent(new Event("input", { bubbles: true }));
    this.dispatchEvent(new Event("change", { bubbles: true }));
    return true;
  }
  if (action !== "fill") return true;
  const typed = ["text", "search", "tel", "url", "email", "password", "number"];
  if (this.localName === "textarea" || (this.localName === "input" && typed.includes(this.type))) {
    if (this.readOnly) return false;
    this.select();
    return true;
  }
  if (!this.isContentEditable) return false;
  getSelection().selectAllChildren(this);
  return true;
}`;
