import { inTime } from "../../core/clock.ts";
import type { Page } from "../../platform/pages.ts";
import type { NativeWorkbenchSurfaceManager } from "../native-workbench-surface.ts";
import { releaseLegacySession } from "../previews/legacy-artifact.ts";
import { ownerOf } from "../rules/managed-download.ts";
import { invalidateBrowserAnchors } from "../surface/browser-anchors.ts";
import type { DetailOf, NativeWorkbenchResult } from "../surface/surface-events.ts";
import { leaveBrowserFullscreen, setPhysicalVisibility } from "../surface/surface-placement.ts";
import type { WorkbenchResourceReservation } from "../surface/workbench-resource-budget.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { hadItsTime, requestBrowserClose } from "./tab-close.ts";

/** A page that is not asked closes within some milliseconds. */
const CLOSING_TIME_MS = 2000;

/** The last work queued under a key. */
export interface SurfaceQueue {
  /** Never fails. */
  readonly tail: Promise<void>;
  /** Tells that work that others wait behind it. */
  othersWait(): void;
}

/**
 * Runs the operations of one key one after the other. A failure reaches its caller and holds up nobody else. An operation that
 * waits for something that may never come is told when others wait behind it.
 */
export function queueSurfaceOperation<T>(
  { surfaceQueues }: NativeWorkbenchSurfaceManager,
  key: string,
  operation: (othersWait: Promise<void>) => Promise<T> | T,
): Promise<T> {
  const before = surfaceQueues.get(key);
  before?.othersWait();
  let othersWait = () => {};
  const next = new Promise<void>((resolve) => {
    othersWait = resolve;
  });
  const outcome = (before?.tail ?? Promise.resolve()).then(() => operation(next));
  const tail = outcome
    .then(
      () => {},
      () => {},
    )
    .then(() => {
      if (surfaceQueues.get(key)?.tail === tail) surfaceQueues.delete(key);
    });
  surfaceQueues.set(key, { tail, othersWait });
  return outcome;
}

/**
 * Closes a surface; a browser tab only if its page agrees, unless it is forced or the page has had its time for that. What is
 * there goes at once. The queue is for what may still come out of a creation that is under way; a surface that is asked for
 * after this call is a new one, which nobody wants closed.
 */
export async function destroySurface(
  manager: NativeWorkbenchSurfaceManager,
  surfaceId: string,
  force: boolean,
): Promise<NativeWorkbenchResult> {
  const record = manager.surfaces.get(surfaceId);
  const asksPage = !force && record?.kind === "url-preview" && !hadItsTime(record);
  const leaving = asksPage ? requestBrowserClose(record) : Promise.resolve(true);
  if (record && !asksPage) manager.destroyRecord(record);
  const isCreating = manager.surfaceQueues.has(surfaceId);
  const allGone =
    isCreating &&
    manager.queueSurfaceOperation(surfaceId, async () => {
      const replacement = (await leaving) && manager.surfaces.get(surfaceId);
      if (replacement) manager.destroyRecord(replacement);
    });
  if (!(await leaving)) {
    return {
      ok: false,
      code: "CLOSE_CANCELLED",
      message: "The page remains open because closing was cancelled.",
    };
  }
  if (record) manager.destroyRecord(record);
  await allGone;
  return { ok: true };
}

/**
 * Tears a surface down, once for its life. All that others could notice happens before this returns: they find the surface
 * gone. The answer completes when its page has gone and its data has been given up.
 */
export function destroyRecord(record: NativeWorkbenchSurfaceRecord): Promise<void> {
  const { manager } = record;
  if (record.cleanupPromise) return record.cleanupPromise;
  const { contents, owner, resourceReservation, view } = record;
  const filesGone = manager.options.browser.downloads.disposePage(ownerOf(record));
  const dataGone = whenDestroyed(manager, contents).then(() => releasePartition(record));
  const cleanup = Promise.allSettled([dataGone, filesGone]).then(() => {
    manager.recordCleanups.delete(cleanup);
  });
  record.cleanupPromise = cleanup;
  manager.recordCleanups.add(cleanup);

  resourceReservation.setPhase("disposing");
  if (manager.surfaces.get(record.id) === record) {
    manager.surfaces.delete(record.id);
    if (manager.activeSurfaceId === record.id) manager.activeSurfaceId = null;
  }
  // Its last event leaves before the record falls silent.
  record.annotation.cancel("surface-closed");
  record.disposed = true;
  record.prompt?.dispose();
  record.browserDownloadAttempt = undefined;
  record.browserDownloadParent = undefined;
  manager.pdfPolicies.get(record.previewSession)?.forgetPageContents(record.contentsId);
  leaveBrowserFullscreen(record);
  // A tab that failed may come back under its id, and its files are still where the user has saved them.
  if (!record.crashed) {
    for (const [id, { surfaceId }] of manager.userDownloads) {
      if (surfaceId === record.id) manager.userDownloads.delete(id);
    }
  }
  record.pointer?.dispose();
  record.pageDriver?.dispose().catch(() => {});
  record.pageDriver = undefined;
  record.workingPreview.stop();
  record.navigation.endClock();
  record.visibleRequested = false;
  record.permissions.rejectPending();
  record.logins.cancel();
  record.removeZoomShortcuts();
  view.isVisible = false;
  owner.removeView(view);
  record.channel.close();
  contents.close({ askPage: false });
  // A page whose close failed keeps its slot until it is really gone.
  releaseReservationAfterDestruction(resourceReservation, contents);
  return cleanup;
}

/** A page that still closes could store something anew. One that cannot close is not waited for. */
async function whenDestroyed({ options }: NativeWorkbenchSurfaceManager, page: Page): Promise<void> {
  if (page.isDestroyed) return;
  const destroyed = new Promise<void>((resolve) => {
    page.destroyed.listen(resolve);
  });
  await inTime(options.clock, CLOSING_TIME_MS, destroyed, () => {});
}

/** The partition goes with its last surface, and what pages have stored there. */
async function releasePartition(record: NativeWorkbenchSurfaceRecord): Promise<void> {
  const { kind, previewSession } = record;
  if (kind === "artifact-html") releaseLegacySession(record);
  const isShared = [...record.manager.surfaces.values()].some(
    (other) => !other.disposed && other.previewSession === previewSession,
  );
  if (!isShared) await record.manager.options.platform.storages.release(previewSession);
}

export function releaseReservationAfterDestruction(
  reservation: WorkbenchResourceReservation,
  contents: Page | undefined,
): void {
  if (!contents || contents.isDestroyed) reservation.release();
  else contents.destroyed.listen(() => reservation.release());
}

/**
 * Ends every surface, without asking any page, and completes when all have gone. A replacement on its way stands nowhere but
 * in the queue of its id; behind it, it is caught.
 */
export async function destroyAll(manager: NativeWorkbenchSurfaceManager): Promise<void> {
  manager.browserAutomationStates.clear();
  const keys = new Set([...manager.surfaces.keys(), ...manager.surfaceQueues.keys()]);
  await Promise.all([...keys].map((key) => manager.destroySurface(key, true)));
  await Promise.all(manager.recordCleanups);
  await Promise.all([...manager.annotationOverlays.values()].map((overlay) => overlay.dispose()));
}

/** Ends a surface that has failed, and only then tells how. Answers whether it was still there to fail. */
export function failRecord<T extends "error" | "crashed" | "unresponsive">(
  record: NativeWorkbenchSurfaceRecord,
  type: T,
  ...detail: DetailOf<T>
): boolean {
  if (record.disposed || record.crashed) return false;
  // What the user is writing about it is given back while the surface still has a voice.
  record.annotation.cancel("selection-stale");
  record.crashed = true;
  record.visibleRequested = false;
  setPhysicalVisibility(record, false);
  invalidateBrowserAnchors(record);
  // Whoever hears of it may ask for a new surface at once, and must not find this one.
  record.manager.destroyRecord(record);
  record.manager.dispatchEvent(record, type, ...detail);
  return true;
}
