/**
 * Tabs that a page or a menu has opened. The Control UI hears of one when it has an address to show, and until then the user
 * knows nothing of it: what happens there belongs to the tab that it came from. One that will never show anything must not
 * keep a slot.
 */
import { BROWSER_BLANK_URL } from "../../browser/browser-action-contract.ts";
import type { Page } from "../../platform/pages.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import { DOWNLOAD_HANDOVER_MS } from "../surface/browser-document.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { announceTab } from "./navigation-rules.ts";

/** Who opens an empty window usually sends it on at once. Else the page writes into it, as for a receipt to print. */
const EMPTY_WINDOW_MS = 1000;

function isUnseen({ browserOpenedHidden, popupAnnounced }: NativeWorkbenchSurfaceRecord): boolean {
  return browserOpenedHidden && !popupAnnounced;
}

/** The tab in which the user would look for what happens in this one. */
export function shownTabOf(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): NativeWorkbenchSurfaceRecord {
  const source = record.openerTargetRef ?? record.contextTargetRef;
  const from =
    isUnseen(record) && [...manager.surfaces.values()].find(({ targetRef }) => targetRef === source);
  return from ? shownTabOf(manager, from) : record;
}

export function endUnseenTab(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): void {
  if (isUnseen(record)) manager.destroyRecord(record);
}

/**
 * Ends a tab whose address brings no document, and an empty one whose opener has gone: nobody else could write into it. The
 * engine may hand over a file some time after it has ended the navigation, and wants the page until then.
 */
export function endTabInVain(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  opener: Page,
): void {
  const { contents, documentUrl } = record;
  let isEmpty = documentUrl === BROWSER_BLANK_URL;
  let stopClock = () => {};
  contents.navigationStarted.listen(({ isTopFrame, url }) => {
    if (isTopFrame && url !== BROWSER_BLANK_URL) isEmpty = false;
  });
  contents.loadingChanged.listen(() => {
    stopClock();
    if (isEmpty || contents.isLoading) return;
    stopClock = manager.options.clock.after(DOWNLOAD_HANDOVER_MS, () => endUnseenTab(manager, record));
  });
  const stopWaiting = manager.options.clock.after(EMPTY_WINDOW_MS, () => {
    if (isEmpty) announceTab(manager, record);
  });
  const forgetOpener = opener.destroyed.listen(() => {
    if (isEmpty) endUnseenTab(manager, record);
  });
  contents.destroyed.listen(() => {
    stopWaiting();
    // An opener may see many popups come and go.
    forgetOpener();
  });
}
