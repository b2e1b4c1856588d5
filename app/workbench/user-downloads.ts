import type { DownloadItem } from "../platform/storage.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** A file that the user saves from a browser tab. */
export interface NativeWorkbenchUserDownload {
  readonly record: NativeWorkbenchSurfaceRecord;
  /** Empty until the file is complete. */
  path: string;
  state: "progressing" | "interrupted" | "completed" | "cancelled";
}

/** Decides at once about a download that a page of the owner's partition starts. */
export function startDownload(
  _manager: NativeWorkbenchSurfaceManager,
  _owner: NativeWorkbenchSurfaceRecord,
  item: DownloadItem,
  _record: NativeWorkbenchSurfaceRecord | null,
): void {
  item.refuse();
}
