import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

export interface RevisionCheck {
  /** Nobody waits for it: it keeps the document when anything fails, or when somebody works in it. */
  readonly background: boolean;
  /** Throws when the request that wants to know has ended. */
  readonly assertCurrent?: () => void;
  readonly signal?: AbortSignal;
}

/** Keeps a visible preview of a working copy at its newest revision. Completes after the first look at it. */
export async function watchWorkingPreview(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): Promise<void> {}

export function updateWorkingPreviewVisibility(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _visible: boolean,
): void {}

export async function checkWorkingPreview(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _check: RevisionCheck,
): Promise<void> {}

/** For good: the surface is being torn down. */
export function stopWorkingPreview(record: NativeWorkbenchSurfaceRecord): void {
  record.revisionWatching = false;
  record.revisionEpoch += 1;
  record.revisionTimer?.();
  record.revisionTimer = null;
  record.revisionRequest?.abort();
  record.revisionRequest = null;
  record.revisionRequestBackground = false;
}
