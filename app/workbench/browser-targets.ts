import { DesktopBrowserError } from "../browser/desktop-browser-error.ts";
import type { ManagedDownloadOwner } from "../browser/page-driver.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** What keeps a page from going on until somebody answers. */
export type BrowserHostBlocker =
  | {
      readonly kind: "permission";
      readonly id: string;
      readonly permission: string;
      readonly origin: string;
      readonly requiresUser: true;
    }
  | { readonly kind: "authentication"; readonly requiresUser: true }
  | {
      readonly kind: "file_chooser";
      readonly requiresUser: false;
      readonly chooserId: string;
      readonly multiple: boolean;
      readonly documentEpoch: number;
    };

/** The page that a conversation knows by this reference. One of another conversation counts as missing. */
export function browserRecord(
  { surfaces }: NativeWorkbenchSurfaceManager,
  sessionKey: string,
  targetRef: string,
): NativeWorkbenchSurfaceRecord {
  const record = [...surfaces.values()].find((candidate) => candidate.targetRef === targetRef);
  const isLive =
    record?.scopeId === sessionKey &&
    !record.disposed &&
    !record.crashed &&
    !record.owner.isDestroyed &&
    !record.contents.isDestroyed;
  if (isLive) return record;
  const message = "The browser target no longer exists in this session.";
  throw new DesktopBrowserError("TARGET_NOT_FOUND", message, 404);
}

export function browserHostBlockers(record: NativeWorkbenchSurfaceRecord): BrowserHostBlocker[] {
  const blockers: BrowserHostBlocker[] = [...record.pendingPermissions.values()].map(
    ({ requestId, permission, origin }) => ({
      kind: "permission",
      id: requestId,
      permission,
      origin,
      requiresUser: true,
    }),
  );
  if (record.pendingAuthentication) blockers.push({ kind: "authentication", requiresUser: true });
  const chooser = record.pageDriver?.pendingFileChooser;
  if (chooser) blockers.push({ kind: "file_chooser", requiresUser: false, ...chooser });
  return blockers;
}

/** Who gets the files of this tab in place of the user. The agent takes none yet. */
export function managedDownloadOwner(_record: NativeWorkbenchSurfaceRecord): ManagedDownloadOwner | null {
  return null;
}

/** The document may have changed: what the agent knows of its elements is no longer good. */
export function invalidateBrowserAnchors(record: NativeWorkbenchSurfaceRecord): void {
  record.pageDriver?.invalidate();
}
