/**
 * Tabs that a page or a menu has opened. The Control UI hears of one when it has an address to show, and until then the user
 * knows nothing of it: what happens there belongs to the tab that it came from. One that will never show anything must not
 * keep a slot.
 */
import { BROWSER_BLANK_URL } from "../browser/browser-action-contract.ts";
import type { Page } from "../platform/pages.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

const HANDOVER_MS = 5000;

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
 * Ends a popup whose address brings no document, and an empty one that nobody can write into any more. The engine may hand
 * over a file some time after it has ended the navigation, and wants the page until then.
 */
export function endUnseenPopup(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  opener: Page,
): void {
  const { contents } = record;
  let stopClock = () => {};
  contents.loadingChanged.listen(() => {
    stopClock();
    if (contents.isLoading || record.documentUrl === BROWSER_BLANK_URL) return;
    stopClock = manager.options.clock.after(HANDOVER_MS, () => endUnseenTab(manager, record));
  });
  opener.destroyed.listen(() => {
    if (!contents.isLoading) endUnseenTab(manager, record);
  });
}
