import { inTime } from "../../core/clock.ts";
import { httpUrl } from "../../core/http-url.ts";
import type { Frame } from "../../platform/pages.ts";
import type { StorageRequest } from "../../platform/storage.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import { noteBrowserNavigationFailure } from "./browser-document.ts";
import {
  lineageOf,
  type NativeWorkbenchPdfResourcePolicy,
  type ViewerRequest,
} from "./native-workbench-pdf-policy.ts";

/** How long the engine has to hold a request back at most. */
const FRAME_TREE_TIMEOUT_MS = 1500;
const MAX_DEPTH = 64;

/**
 * Whether the viewer asks for a file on behalf of a PDF that no response has told of. Only the engine's own list of frames
 * tells, and it counts only when nothing has moved while it was on its way.
 */
export async function frameShowsPdf(
  record: NativeWorkbenchSurfaceRecord,
  policy: NativeWorkbenchPdfResourcePolicy,
  request: StorageRequest,
): Promise<boolean> {
  const { annotationDocumentGeneration, contents } = record;
  const before = placeOf(request.frame);
  if (!before || !contents.devTools.isAttached) return false;
  const answer = contents.devTools.send("Page.getFrameTree").catch(() => null);
  const tree = await inTime(record.manager.options.clock, FRAME_TREE_TIMEOUT_MS, answer, () => null);
  const isUnchanged =
    tree !== null &&
    record.manager.isCurrent(record) &&
    !contents.isDestroyed &&
    record.annotationDocumentGeneration === annotationDocumentGeneration &&
    placeOf(request.frame) === before;
  if (!isUnchanged) return false;
  policy.observeFrameTree(request, tree);
  return policy.isViewerResourceRequest(request);
}

/** Every frame from the top, with what it shows; null for one that is gone or lies too deep. */
function placeOf(frame: Frame | null): string | null {
  const lineage = frame ? lineageOf(frame) : [];
  if (lineage.length === 0 || lineage.length > MAX_DEPTH || lineage.some(({ isGone }) => isGone)) return null;
  return JSON.stringify(lineage.map(({ treeId, url }) => [treeId, url]));
}

/** A PDF whose viewer lacks a file stays empty. Answers whether the request was one of the viewer's. */
export function notePdfViewerFailure(
  record: NativeWorkbenchSurfaceRecord,
  request: ViewerRequest,
  errorCode?: number,
): boolean {
  const isOfViewer =
    record.kind === "url-preview" &&
    record.manager.pdfPolicies.get(record.previewSession)?.isViewerResourceRequest(request) === true;
  if (isOfViewer) {
    const url = httpUrl(record.contents.url)?.href ?? record.navigation.documentUrl;
    noteBrowserNavigationFailure(record, url, "ERR_PDF_VIEWER_FAILED", errorCode);
  }
  return isOfViewer;
}
