import type { HostLine } from "./host-line.ts";

/** Tells the document's title, and each change of it: the browser's protocol is silent about both. */
export function watchTitle(line: HostLine): void {
  if (window !== window.top) return;
  const tell = () => {
    if (document.title) line.tell({ kind: "title", title: document.title });
  };
  const observer = new MutationObserver(tell);
  const begin = () => {
    tell();
    if (document.head)
      observer.observe(document.head, { childList: true, characterData: true, subtree: true });
  };
  // Also when this has begun already: the empty document of a popup leaves its window to the next one, with all listeners.
  // One that is broken off is complete without any other word.
  addEventListener("readystatechange", begin, true);
  if (document.readyState !== "loading") begin();
}
