import type { HostLine } from "./host-line.ts";

/** A document that the page has made itself comes without a request that the browser could hold. So it waits here. */
export function holdOwnDocuments(line: HostLine): void {
  if (window !== top) return;
  navigation.addEventListener("navigate", (event) => {
    const { cancelable, destination, downloadRequest } = event;
    const isHeld = cancelable && downloadRequest === null && !destination.sameDocument;
    if (!isHeld || !destination.url.startsWith("blob:")) return;
    event.preventDefault();
    line.tell({ kind: "document", url: destination.url });
  });
}
