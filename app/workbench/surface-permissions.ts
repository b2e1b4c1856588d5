import type { StorageRules } from "../platform/storage.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchPermissionResponse } from "./native-workbench-surface-contract.ts";
import type { NativeWorkbenchResult } from "./surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

export type PermissionRules = Pick<
  StorageRules,
  "holdsPermission" | "asksPermission" | "asksCapture" | "deviceRefused"
>;

/** A page's question that waits for the user. */
export interface PendingPermission {
  readonly requestId: string;
  readonly origin: string;
  /** The label for the user. */
  readonly permission: string;
  /** What one "allow" covers. */
  readonly grantPermissions: readonly string[];
  /** Answers the page once; later answers do nothing. Stops the clock. */
  answer(allowed: boolean): void;
}

/** What a partition's pages may do beyond showing documents. */
export function permissionRules(
  _manager: NativeWorkbenchSurfaceManager,
  _owner: NativeWorkbenchSurfaceRecord,
): PermissionRules {
  return { holdsPermission: () => false, asksPermission: async () => false, asksCapture: async () => null };
}

export function respondToPermission(
  _manager: NativeWorkbenchSurfaceManager,
  _response: NativeWorkbenchPermissionResponse,
): NativeWorkbenchResult {
  return { ok: false, message: "The native Workbench permission request expired." };
}

/** The page that asked has gone or is going. */
export function rejectPendingPermissions({ pendingPermissions }: NativeWorkbenchSurfaceRecord): void {
  const pending = [...pendingPermissions.values()];
  pendingPermissions.clear();
  for (const { answer } of pending) answer(false);
}
