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
  if (document.readyState === "loading") addEventListener("DOMContentLoaded", begin);
  else begin();
}
