import type { PopupRequest } from "../platform/pages.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

export interface LoadOptions {
  /** The referrer and form of a popup's first document. */
  readonly request?: PopupRequest;
  /** Ends the load: the agent's time is over. */
  readonly signal?: AbortSignal;
  /** Loads the present document again, whatever the address. */
  readonly reload?: boolean;
  readonly ignoreCache?: boolean;
  /** The call ends as soon as the page waits for the user, while the load goes on. True when left out. */
  readonly returnOnBlocker?: boolean;
  /** The address may turn out to be a file, which the user then saves. */
  readonly manualDownload?: boolean;
}

/** One load that the shell itself has begun in a tab. */
export interface BrowserNavigationOwner {
  readonly url: string;
  started: boolean;
  cancelled: boolean;
  manualDownload: boolean;
  readonly downloadAccepted: boolean;
  /** The engine has handed the response over as a download. */
  acceptDownload(): void;
  /** Another navigation takes its place. */
  supersede(): void;
  /** The user stays on the page. */
  cancel(): void;
}

export async function loadBrowserDocument(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _url: string,
  _options: LoadOptions = {},
): Promise<void> {}

export function noteBrowserNavigationFailure(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _url: string,
  _code: string,
  _errorCode?: number,
): void {}

export function restoreBrowserDocumentAfterAbortedNavigation(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): boolean {
  return false;
}

export function restoreBrowserDocumentAfterDownload(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): void {}
