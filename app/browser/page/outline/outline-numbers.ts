import type { outlineNumbers as OutlineNumbers } from "./outline.js";

/** The numbers by which one speaks of clauses. A wrong one is worse than none. */
export const outlineNumbers: typeof OutlineNumbers = () => {
  /** From a list like "clause 0 note 2". */
  const amountOf = (counters: string, name: string) => {
    const words = counters.split(" ");
    return words.includes(name) ? Number(words[words.indexOf(name) + 1]) : null;
  };
  const stepOf = (item: Element, name: string) => {
    const [own, before] = [getComputedStyle(item), getComputedStyle(item, "::before")];
    if (own.display === "none") return 0;
    const written = before.content === "none" ? 0 : amountOf(before.counterIncrement, name);
    return (amountOf(own.counterIncrement, name) ?? 0) + (written ?? 0);
  };
  /** Unknown where the list may go on counting from another. */
  const startOf = (list: Element, name: string) => {
    const around = list.parentElement;
    const isFirst = around?.querySelector("li") === list.querySelector("li");
    const start = amountOf(getComputedStyle(list).counterReset, name);
    return start ?? (around && isFirst ? amountOf(getComputedStyle(around).counterReset, name) : null);
  };

  /** By counter. Items that don't count have none. */
  const counts = new Map<string, Map<Element, number | null>>();
  const countAll = (list: Element, name: string, known: Map<Element, number | null>) => {
    let count = startOf(list, name) ?? Number.NaN;
    for (const item of list.children) {
      const step = stepOf(item, name);
      count += step;
      known.set(item, step ? count : null);
      // A list inside of the item may have gone on counting.
      const inner = item.querySelector("li");
      if (inner?.parentElement && stepOf(inner, name) && startOf(inner.parentElement, name) === null)
        count = Number.NaN;
    }
  };
  /** At the item and those around it, from the outermost on. */
  const countsAt = (item: Element | null, name: string): readonly number[] => {
    const list = item?.parentElement;
    if (!item || !list) return [];
    const known = counts.get(name) ?? new Map<Element, number | null>();
    counts.set(name, known);
    if (!known.has(item)) countAll(list, name, known);
    const count = known.get(item) ?? null;
    return [...countsAt(list.closest("li"), name), ...(count === null ? [] : [count])];
  };

  /** Terms have their style write numbers like 3.2. */
  const PIECE = /(counters?)\(([^\s,)]+)(?:, "([^"]*)")?\) ?|"([^"]*)" ?/g;
  const writtenAt = (item: Element) => {
    const { content } = getComputedStyle(item, "::before");
    if (!content.includes("counter")) return "";
    const written = content.replace(PIECE, (piece, kind?: string, name = "", joint = "", text = "") => {
      if (!kind) return text;
      const found = countsAt(item, name);
      const told = kind === "counter" ? found.slice(-1) : found;
      return told.length && !told.some(Number.isNaN) ? told.join(joint) : piece;
    });
    // Letters, or a counter that began elsewhere.
    return written.includes("counter") ? "" : written.replace(/^[\s(]+|[\s.:)]+$/g, "");
  };

  const numbers = new Map<Element, number>();
  const numberAt = (item: Element, list: HTMLOListElement) => {
    const { display, listStyleType } = getComputedStyle(item);
    if (display !== "list-item" || listStyleType !== "decimal") return "";
    if (!numbers.has(item)) {
      let next = list.start;
      for (const each of list.querySelectorAll<HTMLLIElement>(":scope > li")) {
        if (getComputedStyle(each).display === "none") continue;
        if (each.hasAttribute("value")) next = each.value;
        numbers.set(each, next++);
      }
    }
    return `${numbers.get(item) ?? ""}`;
  };

  return (item) => {
    const list = item.parentElement;
    if (!(list instanceof HTMLOListElement) || list.reversed) return "";
    return writtenAt(item) || numberAt(item, list);
  };
};
