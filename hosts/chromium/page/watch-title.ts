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
  // This listens also when the document is there already: the empty document of a popup leaves its window to the next one, with
  // all listeners. And when a document is broken off, nothing else tells that it is complete.
  addEventListener("readystatechange", begin, true);
  if (document.readyState !== "loading") begin();
}
