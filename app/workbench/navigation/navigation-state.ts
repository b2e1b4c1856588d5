import { isMadeBySite, isOnTheWeb, toldAddress } from "../../core/http-url.ts";
import { addressOf, belongsToOpener, pageStateOf, toldFailure } from "../surface/browser-targets.ts";
import type { NativeWorkbenchNavigationState } from "../surface/surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/** Tells the Control UI where a surface is. A tab that it did not open itself is announced first, once. */
export function emitNavigationState(record: NativeWorkbenchSurfaceRecord): void {
  const { contents, crashed, disposed, version } = record;
  if (version === 1 || disposed || crashed || contents.isDestroyed) return;
  const shown = record.navigation.error?.address ?? contents.topFrame?.url ?? "";
  if (isOnTheWeb(shown) || isMadeBySite(shown)) announceTab(record);
  record.manager.emit(record, "navigation-state", navigationStateOf(record));
}

/** Tells the Control UI once of a tab that it did not open itself, but not while the user types in another tab. */
export function announceTab(record: NativeWorkbenchSurfaceRecord): void {
  if (!record.browserOpenedHidden || record.popupAnnounced) return;
  record.popupAnnounced = true;
  record.announcement.make(() => showInControlUi(record));
}

/** The Control UI takes the tab into its layout and shows it. */
export function showInControlUi(record: NativeWorkbenchSurfaceRecord): void {
  const { contents, scopeId: sessionKey, targetRef } = record;
  const { error } = record.navigation;
  const detail = {
    url: toldAddress(error?.address ?? addressOf(record)),
    title: contents.title,
    sessionKey,
    targetRef,
    ...(error && { navigationError: toldFailure(error) }),
  };
  record.manager.emit(record, "browser-opened", detail);
}

function navigationStateOf(record: NativeWorkbenchSurfaceRecord): NativeWorkbenchNavigationState {
  const { contents, navigation } = record;
  const { error, file } = navigation;
  // What the user has asked for stands in the address bar while it loads.
  const asked = navigation.isLeaving && !belongsToOpener(record) ? navigation.load?.url : undefined;
  return {
    targetRef: record.targetRef,
    sessionKey: record.scopeId,
    url: toldAddress(error?.address || file?.url || asked || addressOf(record)),
    title: file ? `Download: ${file.name}` : contents.title,
    loading: !error && !file && (contents.isLoading || navigation.load?.isHeldBack === true),
    navigationError: error ? toldFailure(error) : null,
    pageState: pageStateOf(record),
    canGoBack: contents.canGoBack || navigation.isDocumentHidden,
    canGoForward: contents.canGoForward,
  };
}
