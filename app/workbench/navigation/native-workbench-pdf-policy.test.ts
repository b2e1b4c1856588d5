import { beforeEach, describe, expect, it } from "vitest";
import { MemoryFrame } from "../../../hosts/memory/frames.ts";
import { createMemoryPlatform } from "../../../hosts/memory/host.ts";
import type { Page } from "../../platform/pages.ts";
import type { RequestKind } from "../../platform/storage.ts";
import { NativeWorkbenchPdfResourcePolicy } from "./native-workbench-pdf-policy.ts";

const { pdfViewer } = createMemoryPlatform().storages;
const PDF = "https://site.test/tides.pdf";
const page = { id: 7 } as Page;

let policy: NativeWorkbenchPdfResourcePolicy;
let top: MemoryFrame;
let frames: number;
beforeEach(() => {
  policy = new NativeWorkbenchPdfResourcePolicy(pdfViewer);
  frames = 0;
  top = frameAt(PDF, null);
});

function frameAt(url: string, parent: MemoryFrame | null = top): MemoryFrame {
  return new MemoryFrame(++frames, url, parent);
}

const request = (frame: MemoryFrame, url: string, kind: RequestKind, method = "GET") => ({
  page,
  frame,
  url,
  kind,
  method,
});

function answered(frame: MemoryFrame, url: string, headers = {}) {
  const kind = frame.parent ? "subFrame" : "mainFrame";
  const all = { "Content-Type": ["application/PDF; charset=binary"], ...headers };
  policy.observeResponse({ ...request(frame, url, kind), status: 200, headers: all });
}

/** What the viewer asks for in the frame of a PDF, in this order. */
function viewerRequests(frame: MemoryFrame) {
  const viewer = frameAt("about:blank", frame);
  const started = frameAt(`${pdfViewer.origin}/index.html`, frame);
  return [
    request(frame, `${pdfViewer.origin}/pdf_embedder.css`, "stylesheet"),
    request(viewer, `${pdfViewer.origin}/index.html`, "subFrame"),
    request(started, `${pdfViewer.origin}/main.js`, "script"),
    request(started, `${pdfViewer.resourcesOrigin}/css/text.css`, "stylesheet"),
  ];
}

const grantsOf = (frame: MemoryFrame) => viewerRequests(frame).map((asked) => policy.requestAllowed(asked));

describe("the viewer's files", () => {
  it("are there for a PDF, until its frame shows something else", () => {
    expect(grantsOf(top)).toEqual([false, false, false, false]);
    answered(top, PDF);
    expect(grantsOf(top)).toEqual([true, true, true, true]);
    policy.requestAllowed(request(top, "https://site.test/", "mainFrame"));
    expect(grantsOf(top)).toEqual([false, false, false, false]);
  });

  it("are not there for a file to save, nor for a frame that has moved on by itself", () => {
    answered(top, PDF, { "content-disposition": ["Attachment; filename=a.pdf"] });
    expect(grantsOf(top)).toEqual([false, false, false, false]);
    answered(top, PDF);
    top.url = "https://site.test/other";
    expect(grantsOf(top)).toEqual([false, false, false, false]);
  });

  it.each<[string, RequestKind, string]>([
    ["/index.html?a", "subFrame", "GET"],
    ["/index.html", "subFrame", "POST"],
    ["/index.html", "script", "GET"],
  ])("are only those that the viewer asks for, not %s as %s by %s", (path, kind, method) => {
    answered(top, PDF);
    const viewer = frameAt("about:blank");
    expect(policy.requestAllowed(request(viewer, pdfViewer.origin + path, kind, method))).toBe(false);
  });

  it("are there for the newest 64 PDFs of a page", () => {
    const pdfs = Array.from({ length: 65 }, () => frameAt(PDF));
    for (const frame of pdfs) answered(frame, PDF);
    const [first, second] = pdfs as [MemoryFrame, MemoryFrame];
    expect([grantsOf(first)[0], grantsOf(second)[0]]).toEqual([false, true]);
  });
});

describe("a PDF that no response has told of", () => {
  const DATA = "data:application/pdf,a";
  const entry = (mimeType: string, url = DATA) => ({ frame: { url, mimeType } });
  const tree = (...childFrames: object[]) => ({
    frameTree: { frame: { url: PDF, mimeType: "text/html" }, childFrames },
  });

  it.each<[string, object, boolean]>([
    ["shows a PDF", tree(entry("application/pdf")), true],
    [
      "shows a PDF, but another one with its address doesn't",
      tree(entry("application/pdf"), entry("text/html")),
      false,
    ],
    ["is missing", tree(entry("application/pdf", "data:,other")), false],
    [
      "is one of too many frames",
      tree(
        entry("application/pdf"),
        ...Array.from({ length: 1024 }, () => entry("text/html", "about:blank")),
      ),
      false,
    ],
  ])("gets the viewer when the engine says that its frame %s", (_, answer, isGranted) => {
    const [stylesheet] = viewerRequests(frameAt(DATA));
    if (!stylesheet) throw new Error("There is a request.");
    expect(policy.needsFrameTree(stylesheet)).toBe(true);
    policy.observeFrameTree(stylesheet, answer);
    expect(policy.isViewerResourceRequest(stylesheet)).toBe(isGranted);
  });

  it("gets the viewer when a site's service worker has brought it", () => {
    const [stylesheet] = viewerRequests(top);
    if (!stylesheet) throw new Error("There is a request.");
    expect(policy.needsFrameTree(stylesheet)).toBe(true);
    policy.observeFrameTree(stylesheet, { frameTree: entry("application/pdf", PDF) });
    expect([policy.isViewerResourceRequest(stylesheet), policy.showsDocument(page.id, PDF)]).toEqual([
      true,
      true,
    ]);
  });

  it("is none behind an address that no web page can make", () => {
    const [stylesheet] = viewerRequests(frameAt("blob:null/1"));
    expect(stylesheet && policy.needsFrameTree(stylesheet)).toBe(false);
  });
});
