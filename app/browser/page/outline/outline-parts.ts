import type { OutlineHolder, OutlineLook, OutlinePart, outlineParts as OutlineParts } from "./outline.js";

/** Reads an element with all that it holds, as far as it may. */
export const outlineParts: typeof OutlineParts =
  (silence, lookAt, texts, maxNodes) => (root, maxLetters, toldBefore, excerpt) => {
    /** No scrolling gets past a long field to what comes after it. The rest of its value can be inspected. */
    const MAX_VALUE = 10_000;
    let nodesLeft = maxNodes;
    let lettersLeft = maxLetters;
    let endedAt: Element | null = null;
    let isValueCut = false;

    const say = (said: string, parts: OutlinePart[]) => {
      const last = parts.at(-1);
      if (typeof last === "string") parts[parts.length - 1] = last + said;
      else parts.push(said);
      lettersLeft -= said.trim().length;
    };

    const readText = (text: Text, parts: OutlinePart[], holder: OutlineHolder) => {
      // Many frameworks mark a place with an empty text.
      if (!holder.isSaid || !text.length) return;
      const data = holder.isWithin || !excerpt ? text.data : excerpt.cut(text);
      const before = parts.at(-1);
      say(texts.asSeen(text, data, holder, typeof before === "string" ? before : ""), parts);
    };

    const readValue = (element: Element, content: string, parts: OutlinePart[]) => {
      const isLong = excerpt !== null && content.length > MAX_VALUE;
      isValueCut ||= isLong;
      const value = isLong ? `${content.slice(0, MAX_VALUE)}…` : content;
      say(element instanceof HTMLTextAreaElement ? texts.inField(value) : value.replace(/\s+/g, " "), parts);
    };

    const readContent = (look: OutlineLook, parts: OutlinePart[], holder: OutlineHolder) => {
      const [before, after] = (holder.isSaid && look.written) || ["", ""];
      if (before) say(before, parts);
      if (typeof look.own?.content === "string") readValue(holder.element, look.own.content, parts);
      else {
        for (const child of look.children) {
          if (child instanceof Text) readText(child, parts, holder);
          else if (child instanceof Element) readElement(child, parts, holder);
          else if (!(child instanceof Node)) parts.push(child);
        }
      }
      if (after) say(after, parts);
    };

    const holderOf = (element: Element, look: OutlineLook, around: OutlineHolder): OutlineHolder => {
      const isQuiet = !look.own && (around.isQuiet || silence.isSaidByControl(element));
      return {
        element,
        isQuiet,
        isSaid: look.isShown && !isQuiet,
        isStruck: look.isStruck || (around.isStruck && !look.endsStrike),
        isWithin: !excerpt || (around.isWithin && !look.isLoose) || excerpt.holds(element),
      };
    };

    const readElement = (element: Element, parts: OutlinePart[], around: OutlineHolder) => {
      if (silence.isSilent(element) || element === toldBefore) return;
      if (!around.isWithin && excerpt?.leavesOut(element)) return;
      if (nodesLeft-- <= 0 || lettersLeft < 0) {
        endedAt ??= element;
        return;
      }
      const look = lookAt(element);
      if (!look.isThere) return;
      const { isBlock, own } = look;
      const holder = holderOf(element, look, around);
      if (own) {
        const inner: OutlinePart[] = [];
        readContent(look, inner, holder);
        parts.push({ ...own, isInline: !isBlock, parts: inner });
        // Nearly what its line takes.
        lettersLeft -= own.role === "cell" ? 3 : own.head.length + own.address.length + 2;
      } else {
        if (isBlock) say("\n", parts);
        readContent(look, parts, holder);
        if (isBlock) say("\n", parts);
      }
    };

    const parts: OutlinePart[] = [];
    const nobody = { isQuiet: false, isSaid: true, isStruck: false, isWithin: excerpt === null };
    readElement(root, parts, { element: root, ...nobody });
    return { parts, isWhole: endedAt === null && lettersLeft >= 0, endedAt, isValueCut };
  };
