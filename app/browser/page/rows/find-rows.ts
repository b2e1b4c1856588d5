import type { findRows as FindRows, Row, RowPlace } from "./rows.js";

/**
 * Of ten buttons "Delete", only their rows tell which one deletes what. This finds, for each element, the words on the page that belong
 * to it and not to its namesakes.
 */
export const findRows: typeof FindRows = (words, seen, elements, descriptions) => {
  const ROW = "li, tr, article, [role=row], [role=listitem]";

  /** For an element without namesakes: the nearest one around it that says more than itself. */
  const findRow = (element: Element): RowPlace => {
    const said = seen.textsOf(element);
    const saysMore = (holder: Element) => seen.textsOf(holder).some((text) => !said.includes(text));
    const holder = words.withAncestors(element.closest(ROW) ?? element).find(saysMore) ?? element;
    return { own: holder, holder, table: null };
  };

  /** Most rows say something that at most `few` of them say. */
  const tellsApart = (places: readonly RowPlace[], few: number) => {
    const said = places.map((place) => [...new Set(seen.textsAt(place))]);
    // Two buttons may share a row, which counts once.
    const rows = new Map(
      places.map(({ holder, table }, index) => [table ? words.boxOf(holder).top : holder, said[index] ?? []]),
    );
    const sayings = Map.groupBy([...rows.values()].flat(), (text) => text);
    const isRare = (text: string) => (sayings.get(text)?.length ?? 0) <= few;
    return said.filter((row) => row.some(isRare)).length > places.length / 2;
  };

  const findRowsOfNamesakes = (namesakes: readonly Element[]): readonly RowPlace[] => {
    const held = Map.groupBy(namesakes.flatMap(words.withAncestors), (holder) => holder);
    const countIn = (holder: Element) => held.get(holder)?.length ?? 0;
    /** Around each of them, the largest element that holds at most `most` of them. */
    const findHolders = (most: number) =>
      namesakes.map(
        (each) => words.withAncestors(each).findLast((holder) => countIn(holder) <= most) ?? each,
      );
    const owns = findHolders(1);
    const placesIn = (holders: readonly Element[], table: Element | null = null) =>
      owns.map((own, index) => ({ own, holder: holders[index] ?? own, table }));

    const around = namesakes.slice(0, 1).flatMap(words.withAncestors);
    const shared = new Set(around.map(countIn).filter((count) => count > 1 && count < namesakes.length));
    const usual = placesIn(owns);
    const ways = [
      usual,
      // A row may have the same button twice.
      ...[...shared].map((count) => placesIn(findHolders(count))),
      // Some tables have an element for each column, and none for a row.
      ...around.map((table) => placesIn(owns, table)),
    ];
    const find = (few: number) => ways.find((places) => tellsApart(places, few));
    // Some rows may be alike.
    return find(1) ?? find(namesakes.length / 2) ?? usual;
  };

  const rows = new Map<Element, Row>();
  // "Seat 5" and "Seat 6" are namesakes, too: a number may be all that tells them apart.
  const groups = Map.groupBy(elements, (element, index) => {
    const { name = "", role } = descriptions[index] ?? {};
    return `${role} ${seen.titleOf(element) ?? seen.withoutNumbers(name)}`;
  });
  for (const group of groups.values()) {
    const places = group.length > 1 ? findRowsOfNamesakes(group) : group.map(findRow);
    const namesakes: Row[] = [];
    for (const [index, place] of places.entries()) {
      const row = { ...place, texts: seen.textsAt(place), namesakes };
      namesakes.push(row);
      rows.set(group[index] as Element, row);
    }
  }
  return rows;
};
