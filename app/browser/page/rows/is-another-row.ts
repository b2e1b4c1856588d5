import type { isAnotherRow as IsAnotherRow, Row } from "./rows.js";

/**
 * Many lists keep their elements and write other words into them when a row comes, goes or moves. So this compares where the words of
 * each row stood at the look with where they stand now. A clock or a price that has changed makes no other row.
 */
export const isAnotherRow: typeof IsAnotherRow = (row, rows, buttonNames, now, isAgain) => {
  const here = now.textsAt(row);
  const lost = row.texts.filter((text) => !here.includes(text));
  if (!lost.length) return false;

  // First: the places that may have exchanged words with this one.
  const places = new Map(row.namesakes.map((other) => [other.own, other]));
  const siblings = [...(row.holder.parentNode?.children ?? [])];
  if (!row.table) {
    // A button that says the name of its row has no namesakes.
    for (const other of rows.values()) if (siblings.includes(other.holder)) places.set(other.own, other);
    const holders = new Set([...places.values()].map(({ holder }) => holder));
    // A row that has come since the look may have the lost words.
    for (const own of siblings) {
      const isNew = !holders.has(own) && now.textsOf(own).some((text) => lost.includes(text));
      if (isNew) places.set(own, { own, holder: own, table: null, texts: [], namesakes: [] });
    }
  }
  const others = [...places.values()];

  // Second: how much each text tells. The fewer rows say it, the more.
  const sayings = Map.groupBy(
    others.flatMap(({ texts }) => [...new Set(texts)]),
    (text) => text,
  );
  const forms = Map.groupBy(sayings.keys(), now.withoutNumbers);
  /** "5 minutes ago" is one of many such texts, and "Order 5" too. */
  const isOneOfMany = (text: string) => (forms.get(now.withoutNumbers(text))?.length ?? 0) > 1;
  const weights = new Map<string, number>();
  for (const [text, rowsThatSay] of sayings) {
    const isNumber = /\p{N}/u.test(text) && !/\p{L}/u.test(text);
    // "5 minutes" is soon 6, while "Order 5" stays.
    const isCount = /\p{N}[\s\p{S}]*\p{L}/u.test(text) && isOneOfMany(text);
    const mayChange = isNumber || isCount || now.isSign(text);
    // Buttons may come and go with the mouse.
    const weight = mayChange ? 0.1 : buttonNames.has(text) ? 0.3 : 1;
    weights.set(text, weight / rowsThatSay.length ** 2);
  }

  // Third: how much of what a row said stands at a place now, from 0 to 1.
  const standing = new Set(others.flatMap(now.textsAt));
  const stands = (text: string, there: readonly string[]) => {
    if (there.includes(text)) return true;
    // "Ann, 5 minutes ago" may say 6 by now, unless there are more of them, or it stands elsewhere.
    const form = now.withoutNumbers(text);
    const mayHaveCounted = form !== "" && !isOneOfMany(text) && !standing.has(text);
    return mayHaveCounted && there.some((each) => now.withoutNumbers(each) === form);
  };
  const lines = new Map(siblings.map((element, index) => [element, `${index + 1}`]));
  const shareOf = (from: Row, to: Row, lineWeight = 0.02) => {
    const there = now.textsAt(to);
    const own = now.textsAt(from);
    let whole = 0;
    let found = 0;
    for (const [index, text] of from.texts.entries()) {
      // "3." and "Guest 3" may belong to the third line, whichever row comes there.
      const isLine = own.includes(text) && `${text.match(/\p{N}+/gu)}` === lines.get(from.holder);
      // What a row says first tells most.
      const weight = (weights.get(text) ?? 0) * 0.6 ** index * (isLine ? lineWeight : 1);
      whole += weight;
      if (stands(text, there)) found += weight;
    }
    return whole && found / whole;
  };

  // Last: words have moved when more of them stand elsewhere than where they were, and more than what stood there has left.
  const hasMoved = (from: Row, to: Row) => {
    const share = shareOf(from, to);
    return share > shareOf(from, from) && share > shareOf(to, to);
  };
  const moves = others.flatMap((other) => [hasMoved(row, other), hasMoved(other, row)]).filter(Boolean);
  const keepsName = lost.every((text) => (weights.get(text) ?? 0) <= 0.3);
  // Clocks and prices never stop, and a press beside them would be refused for ever. Numbers seldom move in both directions by chance.
  if (isAgain && keepsName) return moves.length > 1;
  const isReplaced = row.namesakes.length > 1 && shareOf(row, row, 1) < (isAgain ? 0.1 : 0.5);
  return moves.length > 0 || isReplaced;
};
