// biome-ignore-all lint/performance/useDomNodeTextContent: what the user reads is what is rendered.
import type * as declared from "./plain.js";

/** What the plain route does with the elements of a page. `this` is the element, or the list of them. */

/** The elements that say most about a page, in document order, as far as they are seen. */
export function findElements(this: Element): Element[] {
  const wanted =
    "a, button, input, textarea, select, summary, h1, h2, h3, p, label, [role], [contenteditable]";
  const isSeen = (element: Element) => {
    const { width, height } = element.getBoundingClientRect();
    const { display, visibility } = getComputedStyle(element);
    return width > 0 && height > 0 && visibility !== "hidden" && display !== "none";
  };
  return [...this.querySelectorAll(wanted)].slice(0, 2400).filter(isSeen).slice(0, 160);
}

type Named = Element & {
  /** Set by the last snapshot, in the script world where that was taken. */
  __pellowmarshIsAnother?: () => boolean;
};

export const describeElements: typeof declared.describeElements = (make, list: readonly Named[]) => {
  const elements = list.map((element) => {
    const text = element instanceof HTMLElement ? element.innerText : element.textContent;
    const name = element.getAttribute("aria-label") || text || element.getAttribute("placeholder") || "";
    return {
      tagName: element.localName,
      role: element.getAttribute("role") || element.localName,
      name: name.slice(0, 256),
      disabled: element.matches(":disabled") || element.getAttribute("aria-disabled") === "true",
    };
  });
  const { isAnother } = make.rememberRows(make, make.elementWords(), list, elements);
  for (const [index, element] of list.entries()) {
    element.__pellowmarshIsAnother = () => isAnother(index);
  }
  return { text: (document.body?.innerText ?? "").slice(0, 24_000), elements };
};

/**
 * Brings the element into view and waits until it stands still. Answers with its centre and size, with "gone" also when it stands for
 * something else by now, or with "unavailable" when no click would reach it.
 */
export async function findPlace(this: Named): Promise<declared.PlainPlace> {
  const isOurs = () => this.isConnected && this.ownerDocument === document;
  // A form answers with its own fields: with one that is called parentElement, the way up would go round in circles.
  const parentOf = (element: Element): Element | null =>
    Reflect.get(Node.prototype, "parentElement", element);
  const isHidden = (element: Element) => {
    const { display, opacity, visibility } = getComputedStyle(element);
    return display === "none" || visibility === "hidden" || visibility === "collapse" || Number(opacity) <= 0;
  };
  if (!isOurs() || this.__pellowmarshIsAnother?.()) return "gone";
  if (this.matches(":disabled") || this.getAttribute("aria-disabled") === "true") return "unavailable";
  this.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  let last: DOMRect | null = null;
  for (let reading = 0; reading < 8; reading++) {
    await new Promise((resolve) => setTimeout(resolve, 16));
    if (!isOurs()) return "gone";
    const before: DOMRect | null = last;
    const box = this.getBoundingClientRect();
    last = box;
    const sides = ["x", "y", "width", "height"] as const;
    if (!before || sides.some((side) => Math.abs(box[side] - before[side]) > 0.5)) continue;
    for (let each: Element | null = this; each; each = parentOf(each)) {
      if (isHidden(each)) return "unavailable";
    }
    const [left, right] = [Math.max(0, box.left), Math.min(innerWidth, box.right)];
    const [top, bottom] = [Math.max(0, box.top), Math.min(innerHeight, box.bottom)];
    if (right <= left || bottom <= top) return "unavailable";
    const [x, y] = [(left + right) / 2, (top + bottom) / 2];
    if (!this.contains(document.elementFromPoint(x, y))) return "unavailable";
    return { x, y, width: box.width, height: box.height };
  }
  return "unavailable";
}

/** Whether a press at this point still reaches the element. */
export function isReachedAt(this: Element, x: number, y: number): boolean {
  const isEnabled = !this.matches(":disabled") && this.getAttribute("aria-disabled") !== "true";
  return this.isConnected && isEnabled && this.contains(document.elementFromPoint(x, y));
}

/**
 * Focuses the element. For "fill" it selects what is there, for "select" it chooses the option. Answers whether the element can
 * do that: inputs that do not take typed text would keep their value.
 */
export function prepareElement(this: HTMLElement, action: string, text: string): boolean {
  if (!this.isConnected || this.matches(":disabled")) return false;
  this.focus();
  if (action === "select") {
    const hasOption =
      this instanceof HTMLSelectElement && [...this.options].some(({ value }) => value === text);
    if (!hasOption) return false;
    this.value = text;
    this.dispatchEvent(new Event("input", { bubbles: true }));
    this.dispatchEvent(new Event("change", { bubbles: true }));
    return true;
  }
  if (action !== "fill") return true;
  const typed = ["text", "search", "tel", "url", "email", "password", "number"];
  const isInput = this instanceof HTMLInputElement && typed.includes(this.type);
  if (isInput || this instanceof HTMLTextAreaElement) {
    if (this.readOnly) return false;
    this.select();
    return true;
  }
  if (!this.isContentEditable) return false;
  getSelection()?.selectAllChildren(this);
  return true;
}
