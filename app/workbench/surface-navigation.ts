import type { AppWindow } from "../platform/windows.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchNavigationRequest } from "./native-workbench-surface-contract.ts";
import type { NativeWorkbenchResult } from "./surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

export interface NavigateOptions {
  /** Only the agent gives one. It then gets its failures as errors. */
  readonly signal?: AbortSignal;
  readonly ignoreCache?: boolean;
  /** The address may turn out to be a file, which the user then saves. */
  readonly manualDownload?: boolean;
}

export async function navigateSurface(
  _manager: NativeWorkbenchSurfaceManager,
  _request: NativeWorkbenchNavigationRequest,
  _options: NavigateOptions = {},
): Promise<NativeWorkbenchResult> {
  return {
    ok: false,
    code: "TARGET_NOT_FOUND",
    message: "The native Workbench surface no longer exists.",
  };
}

export function reloadFocusedBrowser(
  _manager: NativeWorkbenchSurfaceManager,
  _owner: AppWindow,
  _ignoreCache: boolean,
): boolean {
  return false;
}

export function emitBrowserFindState(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): void {}
