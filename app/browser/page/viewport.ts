import type { observeViewport as ObserveViewport } from "../in-page.js";

interface Ledger {
  revision: number;
  readonly observer: MutationObserver;
}

/** What the page shows now, and how often its document has changed since the first look. */
export const observeViewport: typeof ObserveViewport = (cursorId) => {
  const world = globalThis as { __pellowmarshObservation?: Ledger };

  const isCursor = (node: Node) => node instanceof Element && node.id === cursorId;
  const isChange = ({ addedNodes, removedNodes, target, type }: MutationRecord) => {
    if (isCursor(target)) return false;
    return type !== "childList" || ![...addedNodes, ...removedNodes].every(isCursor);
  };

  const begin = () => {
    const observer = new MutationObserver((records) => {
      if (records.some(isChange)) ledger.revision++;
    });
    const ledger: Ledger = { revision: 0, observer };
    observer.observe(document, { attributes: true, characterData: true, childList: true, subtree: true });
    world.__pellowmarshObservation = ledger;
    return ledger;
  };

  const ledger = world.__pellowmarshObservation ?? begin();
  if (ledger.observer.takeRecords().some(isChange)) ledger.revision++;
  const { devicePixelRatio, innerHeight, innerWidth, scrollX, scrollY } = window;
  return {
    width: innerWidth,
    height: innerHeight,
    deviceScaleFactor: devicePixelRatio,
    scrollX,
    scrollY,
    revision: ledger.revision,
  };
};
