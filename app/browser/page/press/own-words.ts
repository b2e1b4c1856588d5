import type { ownWordsIn as OwnWordsIn } from "./press.js";

export const ownWordsIn: typeof OwnWordsIn = (element, seen, at) => {
  const isLabel = element.matches("label");
  // Where nothing says that the element is pressed itself, its middle is meant: the button of a player, for example.
  const isPlace = !element.role || /^(application|group|region)$/.test(element.role);
  const hasPlainMouse = /auto|default|text/.test(getComputedStyle(element).cursor);
  if (!element.isConnected || (isPlace && hasPlainMouse && !element.matches("label, tr"))) return undefined;

  const { control } = element as HTMLLabelElement;
  const isAroundTick = control?.matches("[type=checkbox], [type=radio]");
  // A press on another control ticks nothing. But what stands in the label of a field, except for a link, may be a part of the field.
  const pressableInLabel = isAroundTick ? "a, button, input, select, textarea" : "a";
  // An open branch holds the lines below it.
  const pressable = isLabel
    ? pressableInLabel
    : "a, button, input, label, select, textarea, summary, [contenteditable], [tabindex]:not([role]), [role=button], [role=checkbox], " +
      "[role=combobox], [role=link], [role^=menuitem], [role=option], [role=radio], [role=switch], [role=tab], [role=treeitem], " +
      "[role=treeitem] :is(ul, [role=group])";
  /** It takes away what it stands beside. */
  const isCross = (part: Element) => !part.childElementCount && /^\s*[×✕✖]\s*$/.test(part.textContent ?? "");
  const isOther = (node: Node): node is Element =>
    node instanceof Element &&
    node !== control &&
    // Many pages write plain words into labels.
    (node as HTMLLabelElement).control !== null &&
    Boolean(node.matches(pressable) || isCross(node) || node.shadowRoot?.querySelector(pressable));
  const others: Element[] = [];
  /** The element's own texts, and the others that have a text, in their order. */
  const named: (Element | Text)[] = [];
  const collect = (within: Element) => {
    for (const node of within.childNodes) {
      // Behind a drawn list stands the real one, with the same words.
      if (isOther(node) && !node.checkVisibility()) continue;
      if (isOther(node)) others.push(node);
      if (isOther(node) || node instanceof Text) {
        if (/[\p{L}\p{N}]/u.test(node.textContent ?? "")) named.push(node);
        // Many signs are letters in a font of their own, like the arrow of a branch.
      } else if (node instanceof Element && node.ariaHidden !== "true") collect(node);
    }
  };
  collect(element);

  const root = element.getRootNode() as Document | ShadowRoot;
  const { bottom, left, right, top } = element.getBoundingClientRect();
  const otherAt = (x: number, y: number) => {
    const hit = root.elementFromPoint(x, y);
    return others.find((other) => other.contains(hit));
  };
  /** The middle of the first line, if the mouse gets there. */
  const placeOf = (part: Element | Text) => {
    const range = document.createRange();
    range.selectNodeContents(part);
    const line = [...range.getClientRects()].find(({ width }) => width > 1);
    if (!line) return null;
    const [x, y] = [line.left + line.width / 2, line.top + line.height / 2];
    const isWithin = x > left && x < right && y > top && y < bottom;
    const isReached = otherAt(x, y) === (part instanceof Text ? undefined : part);
    return isWithin && isReached
      ? { x: x - left - element.clientLeft, y: y - top - element.clientTop }
      : null;
  };
  const firstWith = (isMeant: (part: Element | Text) => boolean) =>
    named.find((part) => isMeant(part) && placeOf(part));

  const middleInView = (start: number, end: number, length: number) =>
    (Math.max(0, start) + Math.min(length, end)) / 2;
  const { x, y } = at ?? {
    x: middleInView(left, right, innerWidth),
    y: middleInView(top, bottom, innerHeight),
  };
  const pressed = otherAt(x, y);
  /** The page listens there and at the whole, and nothing shows it: this may open a list in a card, and not the card. */
  const isApart = (part: Node | null) => {
    const listening = seen?.listening.has(element) && element.contains(part) ? seen.listening : null;
    for (let each = part; listening && each && each !== element; each = each.parentNode) {
      if (listening.has(each as Element)) return true;
    }
    return false;
  };
  const [name] = named;
  if (!pressed && name instanceof Text && !isApart(name) && isApart(root.elementFromPoint(x, y)))
    return placeOf(name) ?? undefined;
  const isField = pressed?.matches(":read-write, [readonly]");
  // It may give the element its name, or be the field for which all this is drawn.
  if (!pressed || pressed === named[0] || (isField && others.length === 1)) return undefined;

  const isAlike = (other: Element) => (other.role ?? other.localName) === (pressed.role ?? pressed.localName);
  // An open branch may begin with a link, and a row be made of links.
  const isName = (part: Element | Text) =>
    part instanceof Element &&
    (part.matches("a") || (part.matches("[tabindex]:not([role])") && !isAlike(part)));
  const words = firstWith((part) => part instanceof Text) ?? firstWith(isName);
  if (words) return words === pressed ? undefined : placeOf(words);
  // But the first option is not its list.
  const isOneOfMany = !isField && others.some((other) => other !== pressed && isAlike(other));
  return isOneOfMany ? null : undefined;
};
