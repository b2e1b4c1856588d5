import type { HostLine } from "./host-line.ts";

/** Tells the document's title, and each change of it: the browser's protocol is silent about both. */
export function watchTitle(line: HostLine): void {
  if (window !== window.top) return;
  const tell = () => {
    if (document.title) line.tell({ kind: "title", title: document.title });
  };
  const begin = () => {
    tell();
    const watched = { childList: true, characterData: true, subtree: true };
    if (document.head) new MutationObserver(tell).observe(document.head, watched);
  };
  // Also when this has begun already: the empty document of a popup leaves its window to the next one, with all listeners.
  addEventListener("DOMContentLoaded", begin);
  if (document.readyState !== "loading") begin();
}
