const MATCHES = "pellowmarsh-matches";
const ACTIVE = "pellowmarsh-active-match";
const LOOK = `::highlight(${MATCHES}) { background: #ffe45c; color: #000 }
::highlight(${ACTIVE}) { background: #ff9a3c; color: #000 }`;

interface Piece {
  readonly node: Text;
  /** Where it begins in the text of the whole document. */
  readonly start: number;
}

/**
 * Searches a document's visible text for the main process, which adds up what the frames of a page have found. The
 * matches are painted without touching the document or what is selected in it.
 */
export class TextSearch {
  readonly #look = new CSSStyleSheet();
  #matches: readonly Range[] = [];

  constructor() {
    this.#look.replaceSync(LOOK);
    // The main process calls these by their names.
    Reflect.set(globalThis, "hostFind", (text: string) => this.find(text));
    Reflect.set(globalThis, "hostShowMatch", (index: number) => this.show(index));
    Reflect.set(globalThis, "hostStopFind", () => this.stop());
  }

  /** Answers how many there are. */
  find(text: string): number {
    const { pieces, all } = visibleText();
    const words = text.split(/\s+/).map((word) => word.replace(/[\\^$.*+?()[\]{}|/-]/g, "\\$&"));
    this.#matches = [...all.matchAll(new RegExp(words.join("\\s+"), "giu"))].map((match) =>
      rangeOf(pieces, match.index, match.index + match[0].length),
    );
    if (!document.adoptedStyleSheets.includes(this.#look)) document.adoptedStyleSheets.push(this.#look);
    CSS.highlights.set(MATCHES, new Highlight(...this.#matches));
    CSS.highlights.delete(ACTIVE);
    return this.#matches.length;
  }

  /** Marks one of them, and brings it into view. */
  show(index: number): void {
    const range = this.#matches[index];
    if (!range) return;
    const active = new Highlight(range);
    active.priority = 1;
    CSS.highlights.set(ACTIVE, active);
    range.startContainer.parentElement?.scrollIntoView({ block: "center", inline: "nearest" });
    // In a long paragraph the match can still be far away.
    const { top, bottom } = range.getBoundingClientRect();
    if (top < 0 || bottom > innerHeight) scrollBy(0, top - innerHeight / 2);
  }

  stop(): void {
    this.#matches = [];
    CSS.highlights.delete(MATCHES);
    CSS.highlights.delete(ACTIVE);
    getSelection()?.removeAllRanges();
  }
}

/** Nothing is found across the border of two blocks, as nobody would read it so. */
function visibleText(): { readonly pieces: readonly Piece[]; readonly all: string } {
  const blocks = new Map<Element, Element>();
  const blockOf = (element: Element): Element => {
    const known = blocks.get(element);
    if (known) return known;
    const { parentElement } = element;
    const isInline = parentElement !== null && getComputedStyle(element).display.startsWith("inline");
    const block = isInline ? blockOf(parentElement) : element;
    blocks.set(element, block);
    return block;
  };
  const pieces: Piece[] = [];
  const texts: string[] = [];
  let length = 0;
  let last: Element | null = null;
  const walker = document.createTreeWalker(document.body ?? document.documentElement, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const parent = node.parentElement;
    if (!(node instanceof Text) || !parent?.checkVisibility({ visibilityProperty: true })) continue;
    const block = blockOf(parent);
    if (block !== last) {
      texts.push("\0");
      length++;
    }
    last = block;
    pieces.push({ node, start: length });
    texts.push(node.data);
    length += node.data.length;
  }
  return { pieces, all: texts.join("") };
}

function rangeOf(pieces: readonly Piece[], start: number, end: number): Range {
  const range = document.createRange();
  const first = pieceAt(pieces, start);
  const last = pieceAt(pieces, end - 1);
  if (first) range.setStart(first.node, start - first.start);
  if (last) range.setEnd(last.node, end - last.start);
  return range;
}

/** The last piece that begins at this place or before. */
function pieceAt(pieces: readonly Piece[], place: number): Piece | undefined {
  let low = 0;
  let high = pieces.length - 1;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if ((pieces[middle]?.start ?? 0) <= place) low = middle;
    else high = middle - 1;
  }
  return pieces[low];
}
