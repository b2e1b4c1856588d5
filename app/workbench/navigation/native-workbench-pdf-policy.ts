import { httpUrl } from "../../core/http-url.ts";
import { recordOf } from "../../core/record.ts";
import type { Frame } from "../../platform/pages.ts";
import type { Headers, RequestKind, StorageRequest, Storages } from "../../platform/storage.ts";
import { withoutFragment } from "../surface/surface-addresses.ts";

const MAX_DOCUMENTS = 64;
const MAX_DEPTH = 64;
const MAX_TREE_ENTRIES = 1024;
const VIEWER_RESOURCES: readonly RequestKind[] = ["script", "stylesheet", "image", "font", "xhr", "other"];

export type ViewerRequest = Pick<StorageRequest, "frame" | "kind" | "method" | "page" | "url">;

interface PdfResponse extends ViewerRequest {
  readonly status: number;
  readonly headers: Headers | null;
}

/**
 * Lets the engine's PDF viewer load its own files, for frames that show a PDF and for no others: a page that asks for them
 * itself gets nothing. The frame of the PDF loads a style sheet and, in a frame within, the viewer's page; that one loads the
 * rest.
 */
export class NativeWorkbenchPdfResourcePolicy {
  readonly #viewer: Storages["pdfViewer"];
  /** The address of the PDF in each frame that shows one, by page and frame; the oldest first. */
  readonly #documents = new Map<number, Map<number, string>>();
  /** The PDFs of pages that were to be left. Such a page may stay, because its link has led to a file to save. */
  readonly #formerDocuments = new Map<number, ReadonlyMap<number, string>>();

  constructor(viewer: Storages["pdfViewer"]) {
    this.#viewer = viewer;
  }

  observeResponse({ frame, headers, kind, page, status, url }: PdfResponse): void {
    const isDocument = kind === "mainFrame" || kind === "subFrame";
    const isPdf =
      isDocument &&
      httpUrl(url) !== null &&
      status >= 200 &&
      status <= 299 &&
      headerHas(headers, "content-type", "application/pdf") &&
      !headerHas(headers, "content-disposition", "attachment");
    if (isPdf && frame && page) this.#rememberDocument(page.id, frame, url);
  }

  /** Whether a refused request would be the viewer's if its frame showed a PDF, which no response has told. */
  needsFrameTree(request: ViewerRequest): boolean {
    const frame = this.#documentFrame(request);
    return frame !== null && mayHoldPdf(frame.url) && !this.isViewerResourceRequest(request);
  }

  /** The answer of `Page.getFrameTree`, which tells what kind of document each frame shows. */
  observeFrameTree(request: ViewerRequest, answer: unknown): void {
    const frame = this.#documentFrame(request);
    if (!frame || !request.page || !mayHoldPdf(frame.url)) return;
    const lineage = lineageOf(frame);
    if (lineage.length > MAX_DEPTH) return;
    const types = mimeTypesAt(
      answer,
      lineage.map(({ url }) => url),
    );
    // Several frames may have the same address. One that is no PDF speaks against them all.
    const isPdf = types !== null && types.length > 0 && types.every((type) => type === "application/pdf");
    if (isPdf) this.#rememberDocument(request.page.id, frame, frame.url);
  }

  /** Called for every request of a browser tab: a frame that goes elsewhere no longer shows its PDF. */
  requestAllowed(request: ViewerRequest): boolean {
    const { frame, kind, page, url } = request;
    if (!frame || !page) return false;
    if (mayHoldPdf(url)) {
      if (kind === "mainFrame") this.#maybeLeft(page.id);
      if (kind === "subFrame") this.#documents.get(page.id)?.delete(frame.treeId);
    }
    return this.isViewerResourceRequest(request);
  }

  isViewerResourceRequest(request: ViewerRequest): boolean {
    const frame = this.#documentFrame(request);
    if (!frame || !request.page) return false;
    return this.#documents.get(request.page.id)?.get(frame.treeId) === frame.url;
  }

  /** Whether one of the page's frames shows this PDF, or has shown it last. */
  showsDocument(pageId: number, url: string): boolean {
    const shown = [this.#documents, this.#formerDocuments].flatMap((all) => [
      ...(all.get(pageId)?.values() ?? []),
    ]);
    return shown.some((address) => withoutFragment(address) === withoutFragment(url));
  }

  /** The page is gone, and its documents with it. */
  forgetPageContents(pageId: number): void {
    this.#documents.delete(pageId);
    this.#formerDocuments.delete(pageId);
  }

  #maybeLeft(pageId: number): void {
    const documents = this.#documents.get(pageId);
    if (documents) this.#formerDocuments.set(pageId, documents);
    this.#documents.delete(pageId);
  }

  #rememberDocument(pageId: number, { treeId }: Frame, url: string): void {
    const documents = this.#documents.get(pageId) ?? new Map<number, string>();
    this.#documents.set(pageId, documents);
    documents.delete(treeId);
    const [oldest] = documents.keys();
    if (documents.size >= MAX_DOCUMENTS && oldest !== undefined) documents.delete(oldest);
    documents.set(treeId, url);
  }

  /** The frame that would have to show a PDF for this to be a request of the viewer. */
  #documentFrame({ frame, kind, method, url }: ViewerRequest): Frame | null {
    const { origin } = this.#viewer;
    if (!frame || method !== "GET" || !this.#isInternalResource(url)) return null;
    if (url === `${origin}/pdf_embedder.css` && kind === "stylesheet") return frame;
    const isViewerPage = url === `${origin}/index.html` && kind === "subFrame" && frame.url === "about:blank";
    const isOfViewerPage = frame.url === `${origin}/index.html` && VIEWER_RESOURCES.includes(kind);
    return isViewerPage || isOfViewerPage ? frame.parent : null;
  }

  #isInternalResource(url: string): boolean {
    const { origin, resourcesOrigin } = this.#viewer;
    const isInside = url.startsWith(`${origin}/`) || url.startsWith(`${resourcesOrigin}/`);
    return isInside && !/[?#]/.test(url);
  }
}

/** From the top frame down to this one. */
export function lineageOf(frame: Frame): readonly Frame[] {
  const lineage: Frame[] = [];
  for (let next: Frame | null = frame; next; next = next.parent) lineage.unshift(next);
  return lineage;
}

/** The types of all documents that are reached by these addresses; null for a tree that is too large to be sure. */
function mimeTypesAt(answer: unknown, addresses: readonly string[]): readonly string[] | null {
  const types: string[] = [];
  let entries = 0;
  const visit = (node: unknown, depth: number, isOnTheWay: boolean) => {
    entries += 1;
    const { childFrames, frame } = recordOf(node) ?? {};
    const { mimeType, url, urlFragment = "" } = recordOf(frame) ?? {};
    if (entries > MAX_TREE_ENTRIES || depth >= MAX_DEPTH || typeof url !== "string") return;
    const matches = isOnTheWay && url + urlFragment === addresses[depth];
    if (matches && depth === addresses.length - 1) types.push(String(mimeType));
    if (Array.isArray(childFrames)) for (const child of childFrames) visit(child, depth + 1, matches);
  };
  visit(recordOf(answer)?.frameTree, 0, true);
  return entries > MAX_TREE_ENTRIES ? null : types;
}

/**
 * No response tells the type of a document that a page has made itself, or that comes from a site's service worker. The latter
 * has an address like any other file of the site.
 */
function mayHoldPdf(address: string): boolean {
  return /^data:/i.test(address) || httpUrl(address.replace(/^blob:/i, "")) !== null;
}

function headerHas(headers: Headers | null, name: string, word: string): boolean {
  const [, values = []] = Object.entries(headers ?? {}).find(([own]) => own.toLowerCase() === name) ?? [];
  return values.some((value) => value.split(";")[0]?.trim().toLowerCase() === word);
}
