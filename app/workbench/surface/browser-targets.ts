import { normalizeBrowserNavigationUrl } from "../../browser/browser-action-contract.ts";
import { DesktopBrowserError } from "../../browser/desktop-browser-error.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import type { BrowserTargetDescription } from "./surface-events.ts";

/** The pages as a conversation knows them: by a reference of their own, never by the id of a surface. */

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
  if (record?.scopeId === sessionKey && isLive(record)) return record;
  const message = "The browser target no longer exists in this session.";
  throw new DesktopBrowserError("TARGET_NOT_FOUND", message, 404, { targetRef });
}

export function isLive({ contents, crashed, disposed, owner }: NativeWorkbenchSurfaceRecord): boolean {
  return !disposed && !crashed && !owner.isDestroyed && !contents.isDestroyed;
}

export function browserTabsOf(
  { surfaces }: NativeWorkbenchSurfaceManager,
  sessionKey: string,
): NativeWorkbenchSurfaceRecord[] {
  return [...surfaces.values()].filter(
    (record) => record.scopeId === sessionKey && record.kind === "url-preview" && isLive(record),
  );
}

export function getBrowserTarget(
  manager: NativeWorkbenchSurfaceManager,
  surfaceId: string,
): BrowserTargetDescription {
  const record = manager.surfaces.get(surfaceId);
  if (!record) throw new DesktopBrowserError("TARGET_NOT_FOUND", "The browser target no longer exists.", 404);
  return describeBrowserRecord(manager, browserRecord(manager, record.scopeId, record.targetRef));
}

export function describeBrowserRecord(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): BrowserTargetDescription {
  const { browserDownloadedDocument: file, browserNavigationError: error, contents } = record;
  const { contextTargetRef, documentUrl, id, kind, openerTargetRef, scopeId, targetRef } = record;
  return {
    targetRef,
    surfaceId: id,
    sessionKey: scopeId,
    url: error?.url || file?.url || normalizeBrowserNavigationUrl(contents.url) || documentUrl,
    title: file ? `Download: ${file.name}` : contents.title,
    kind,
    active: manager.activeSurfaceId === id,
    pageState: pageStateOf(manager, record),
    ...(error && { navigationError: error }),
    ...(openerTargetRef !== undefined && { openerTargetRef }),
    ...(contextTargetRef !== undefined && { contextTargetRef }),
  };
}

export function pageStateOf(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): BrowserTargetDescription["pageState"] {
  if (isUnresponsive(manager, record)) return "unresponsive";
  if (record.browserNavigationError) return "navigation_failed";
  if (record.browserDocumentReady) return "ready";
  return record.browserDownloadedDocument ? "download" : "loading";
}

/** The page hangs, or the window around it. */
export function isUnresponsive(
  { unresponsiveWindows }: NativeWorkbenchSurfaceManager,
  { browserUnresponsive, owner }: NativeWorkbenchSurfaceRecord,
): boolean {
  return browserUnresponsive || unresponsiveWindows.has(owner);
}

export function browserHostBlockers(record: NativeWorkbenchSurfaceRecord): BrowserHostBlocker[] {
  const blockers: BrowserHostBlocker[] = record.permissions.pending.map(
    ({ requestId, permission, origin }) => ({
      kind: "permission",
      id: requestId,
      permission,
      origin,
      requiresUser: true,
    }),
  );
  if (record.logins.isAsking) blockers.push({ kind: "authentication", requiresUser: true });
  const chooser = record.pageDriver?.pendingFileChooser;
  if (chooser) blockers.push({ kind: "file_chooser", requiresUser: false, ...chooser });
  return blockers;
}
