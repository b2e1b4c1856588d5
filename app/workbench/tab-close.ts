import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** The user's word for one tab, as it was when they gave it. */
export interface BrowserTabCloseGrant {
  readonly record: NativeWorkbenchSurfaceRecord;
  readonly url: string;
  readonly generation: number;
  /** The document has changed since. */
  invalid: boolean;
}

/** Ends a close that the page neither completes nor refuses. */
export interface BrowserCloseWatchdog {
  pause(): void;
  /** Begins anew. */
  resume(): void;
}

export interface BrowserTabsCloseOptions {
  /** Asks the user, also when there is no tab. */
  readonly confirm?: (tabs: { readonly tabCount: number }) => Promise<boolean>;
}

export function liveBrowserTabs({ surfaces }: NativeWorkbenchSurfaceManager): NativeWorkbenchSurfaceRecord[] {
  return [...surfaces.values()].filter(
    ({ contents, disposed, kind }) => kind === "url-preview" && !disposed && !contents.isDestroyed,
  );
}

export async function requestBrowserClose(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): Promise<boolean> {
  return true;
}

export async function closeBrowserTabs(
  _manager: NativeWorkbenchSurfaceManager,
  { confirm }: BrowserTabsCloseOptions = {},
): Promise<boolean> {
  return confirm ? confirm({ tabCount: 0 }) : true;
}
