import type { compareLines as CompareLines, LineStep } from "./rich-text.js";

export const compareLines: typeof CompareLines = (old, wanted) => {
  const MAX_CHANGES = 20;
  interface Way {
    readonly cost: number;
    readonly step?: LineStep;
    readonly before?: Way;
  }
  const NO_WAY: Way = { cost: Number.POSITIVE_INFINITY };

  const wordsIn = ({ text }: { readonly text: string }) =>
    new Set(text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []);
  const [oldWords, newWords] = [old.map(wordsIn), wanted.map(wordsIn)];
  const isLike = (words: ReadonlySet<string> = new Set(), others: ReadonlySet<string> = new Set()) =>
    [...words].filter((word) => others.has(word)).length > Math.min(words.size, others.size) / 2;
  const hasSigns = wanted.some((line) => line.isItem);
  const costOfChange = (from: number, to: number) => {
    const [line, next] = [old[from], wanted[to]];
    const isItem = line?.kind === "item";
    if (!line || !next || (next.isItem && !isItem)) return Number.POSITIVE_INFINITY;
    if (line.text === next.text) return 0;
    if (isLike(oldWords[from], newWords[to])) return 0.5;
    // Who writes no signs at all may mean items, too.
    return hasSigns && isItem !== next.isItem ? Number.POSITIVE_INFINITY : 1.5;
  };

  const go = (before: Way | undefined, step: LineStep, cost: number): Way =>
    before ? { before, step, cost: before.cost + cost } : NO_WAY;
  const cheapest = (ways: readonly Way[]) =>
    ways.reduce((one, other) => (other.cost < one.cost ? other : one));
  const wayTo = (from: number, to: number, above: readonly Way[], row: readonly Way[]) => {
    if (Math.abs(from - to) > MAX_CHANGES) return NO_WAY;
    if (from + to === 0) return { cost: 0 };
    const change = costOfChange(from - 1, to - 1);
    return cheapest([
      go(above[to - 1], change > 0 ? "correct" : "keep", change),
      go(above[to], "remove", 1),
      go(row[to - 1], "add", 1),
    ]);
  };
  let above: Way[] = [];
  for (let from = 0; from <= old.length; from++) {
    const row: Way[] = [];
    for (let to = 0; to <= wanted.length; to++) row.push(wayTo(from, to, above, row));
    above = row;
  }

  const steps: LineStep[] = [];
  for (let way = above.at(-1); way?.step; way = way.before) steps.unshift(way.step);
  const isPossible = above.at(-1)?.cost !== Number.POSITIVE_INFINITY;
  return isPossible && steps.filter((step) => step !== "keep").length <= MAX_CHANGES ? steps : null;
};
