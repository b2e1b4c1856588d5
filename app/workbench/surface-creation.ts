import type { PageOffer } from "../platform/pages.ts";
import type { Storage } from "../platform/storage.ts";
import type { AppWindow } from "../platform/windows.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchCreateRequest } from "./native-workbench-surface-contract.ts";
import type { NativeWorkbenchResult } from "./surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";
import type { WorkbenchResourceReservation } from "./workbench-resource-budget.ts";

export interface CreateOptions {
  /** Ends the first load: the agent's time is over. */
  readonly signal?: AbortSignal;
  /** The browser tab whose storage the new one shares. */
  readonly context?: { readonly sessionKey: string; readonly targetRef: string };
  /** The address may turn out to be a file, which the user then saves. */
  readonly manualDownload?: boolean;
}

export interface AllocationParts {
  readonly owner: AppWindow;
  /** Shared with another tab; a new one when left out. */
  readonly previewSession?: Storage;
  /** The page that the engine has made for a popup, which the new view takes over. */
  readonly offer?: PageOffer;
  /** Taken from the budget when left out. */
  readonly reservation?: WorkbenchResourceReservation;
}

export async function createSurface(
  _manager: NativeWorkbenchSurfaceManager,
  _request: NativeWorkbenchCreateRequest,
  _options: CreateOptions = {},
): Promise<NativeWorkbenchResult> {
  return { ok: false, message: "Embedded pages are not available in this version." };
}

/** Makes the record, its partition and its view, hidden and in no window. Fails without leaving anything behind. */
export function allocateSurface(
  _manager: NativeWorkbenchSurfaceManager,
  _request: NativeWorkbenchCreateRequest,
  _parts: AllocationParts,
): NativeWorkbenchSurfaceRecord {
  throw new Error("Embedded pages are not available in this version.");
}
