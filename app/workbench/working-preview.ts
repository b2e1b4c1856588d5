/**
 * Keeps a visible preview of a working copy at its newest revision: a look about once a second, and a reload when somebody
 * has changed the copy on disk. Not while the user or the agent works in the page: then it waits for the next document.
 */
import { DesktopBrowserError } from "../browser/desktop-browser-error.ts";
import { sleep } from "../core/clock.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

const CHECK_INTERVAL_MS = 1000;
const PROBE_TIMEOUT_MS = 2000;
const RELOAD_TIMEOUT_MS = 3000;
const RELOAD_POLL_MS = 20;

export interface RevisionCheck {
  /** Nobody waits for it: it keeps the document when anything fails, or when somebody works in it. */
  readonly background: boolean;
  /** Throws when the request that wants to know has ended. */
  readonly assertCurrent?: () => void;
  readonly signal?: AbortSignal;
}

/** Completes after the first look, which tells a working copy from a finished artifact. */
export async function watchWorkingPreview(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): Promise<void> {
  record.revisionWatching = true;
  await queueCheck(manager, record, { background: false });
  scheduleWorkingPreviewCheck(manager, record);
}

/** The agent's work on the page has the same queue, so no reload lands in the middle of it. */
function queueCheck(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  check: RevisionCheck,
): Promise<void> {
  const work = () => checkWorkingPreview(manager, record, check);
  return manager.queueSurfaceOperation(`operation:${record.targetRef}`, work);
}

function scheduleWorkingPreviewCheck(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  delay = CHECK_INTERVAL_MS,
): void {
  const isWanted = record.revisionWatching && record.revisionVisible && record.revisionKind !== "immutable";
  if (!isWanted || record.revisionTimer || record.revisionCheckQueued || !manager.isCurrent(record)) return;
  record.revisionTimer = manager.options.clock.after(delay, async () => {
    record.revisionTimer = null;
    record.revisionCheckQueued = true;
    await queueCheck(manager, record, { background: true });
    record.revisionCheckQueued = false;
    scheduleWorkingPreviewCheck(manager, record);
  });
}

export function updateWorkingPreviewVisibility(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  visible: boolean,
): void {
  if (record.revisionVisible === visible) return;
  record.revisionVisible = visible;
  record.revisionEpoch += 1;
  record.revisionTimer?.();
  record.revisionTimer = null;
  if (record.revisionRequestBackground) record.revisionRequest?.abort();
  if (visible) scheduleWorkingPreviewCheck(manager, record, 0);
}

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

/**
 * Looks for a new revision, and reloads the page for it. Fails only for somebody who asks with `assertCurrent`, and who must
 * not go on with an old document.
 */
export async function checkWorkingPreview(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  check: RevisionCheck,
): Promise<void> {
  const { assertCurrent } = check;
  if (record.kind !== "artifact-preview" || record.revisionKind === "immutable") return;
  try {
    await bringUpToDate(manager, record, check);
  } catch (error) {
    if (!assertCurrent) return;
    assertCurrent();
    if (error instanceof DesktopBrowserError) throw error;
    const message = "The working preview revision could not be checked. Retry after the preview reconnects.";
    throw new DesktopBrowserError("PAGE_NOT_READY", message);
  }
}

async function bringUpToDate(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  { assertCurrent, background, signal }: RevisionCheck,
): Promise<void> {
  const { contents } = record;
  const { annotationDocumentGeneration: generation, revisionEpoch: epoch } = record;
  const isCurrent = () =>
    manager.isCurrent(record) &&
    !contents.isDestroyed &&
    !record.browserNavigationStopped &&
    record.annotationDocumentGeneration === generation &&
    (!background || (record.revisionVisible && record.revisionEpoch === epoch));
  // The engine may still call a page loading when it has told that the first document is there.
  const isFirstLook = record.revisionKind === "unknown" && record.browserDocumentReady;
  if (!isCurrent() || !showsPreview(record) || (contents.isLoading && !isFirstLook)) return;
  if (background && workingPreviewProtected(record)) return;
  assertCurrent?.();

  const answer = await probe(manager, record, background, signal);
  assertCurrent?.();
  if (!isCurrent()) {
    throw new DesktopBrowserError("PAGE_CHANGED", "The preview changed during its revision check.");
  }
  const revision = answer.headers.get("etag");
  if (!answer.ok) throw unavailable();
  record.revisionKind = answer.headers.get("x-pellowmarsh-working-preview") === "1" ? "working" : "immutable";
  if (record.revisionKind === "immutable") return;
  if (revision === null) throw unavailable();
  if (record.revisionLast !== null && record.revisionLast !== revision) {
    if (workingPreviewProtected(record)) {
      const advice = "Save pending edits or annotations, then explicitly reload the preview.";
      throw new DesktopBrowserError("REFRESH_DEFERRED", `The working preview changed on disk. ${advice}`);
    }
    if (contents.isLoading) return;
    record.revisionLast = revision;
    // Its end is seen in what the record tells, like that of every other load.
    contents.reload().catch(() => {});
    return untilReloaded(manager, record, generation, assertCurrent);
  }
  record.revisionLast = revision;
}

/** The user may have followed a link to another site, which has no revisions. */
function showsPreview({ contents, expectedOrigin }: NativeWorkbenchSurfaceRecord): boolean {
  return URL.canParse(contents.url) && new URL(contents.url).origin === expectedOrigin;
}

/** Somebody works in the page, or is about to answer it. */
function workingPreviewProtected(record: NativeWorkbenchSurfaceRecord): boolean {
  return (
    record.revisionInteracted ||
    record.annotationPickerActive ||
    record.annotationCandidate !== null ||
    record.annotationFallbackActive ||
    record.annotationFocusTimer !== null ||
    record.permissions.pending.length > 0 ||
    record.logins.isAsking
  );
}

async function probe(
  { options: { clock } }: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  background: boolean,
  signal: AbortSignal | undefined,
): Promise<Response> {
  const request = new AbortController();
  record.revisionRequest = request;
  record.revisionRequestBackground = background;
  const stopClock = clock.after(PROBE_TIMEOUT_MS, () => request.abort());
  try {
    const question = new Request(record.documentUrl, {
      method: "HEAD",
      redirect: "error",
      signal: signal ? AbortSignal.any([request.signal, signal]) : request.signal,
    });
    return await record.previewSession.fetch(question);
  } finally {
    stopClock();
    if (record.revisionRequest === request) {
      record.revisionRequest = null;
      record.revisionRequestBackground = false;
    }
  }
}

async function untilReloaded(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  generation: number,
  assertCurrent: RevisionCheck["assertCurrent"],
): Promise<void> {
  const { clock } = manager.options;
  const deadline = clock.monotonic() + RELOAD_TIMEOUT_MS;
  while (clock.monotonic() < deadline) {
    await sleep(clock, RELOAD_POLL_MS);
    assertCurrent?.();
    if (!manager.isCurrent(record) || record.contents.isDestroyed) return;
    const steps = record.annotationDocumentGeneration - generation;
    if (steps > 1) throw new DesktopBrowserError("PAGE_CHANGED", "The preview navigated during refresh.");
    if (steps === 1 && record.browserDocumentReady) return;
  }
  throw new DesktopBrowserError("PAGE_NOT_READY", "The working preview is still reloading.");
}

function unavailable(): Error {
  return new Error("The working preview revision is unavailable.");
}
