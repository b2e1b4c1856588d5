import { expect, it } from "vitest";
import {
  parseNativeWorkbenchCreateRequest,
  parseNativeWorkbenchNavigationRequest,
  parseNativeWorkbenchPermissionResponse,
  parseNativeWorkbenchSurfaceRectRequest,
} from "./native-workbench-surface-contract.ts";

const html = (payload: object = {}, more: object = {}) => ({
  version: 1,
  surfaceId: "a1",
  kind: "artifact-html",
  payload: { data: new Uint8Array([1]), name: "a.html", mime: "text/html", scopeId: "chat", ...payload },
  ...more,
});

const HOST = `p-${"0a".repeat(16)}.localhost`;
const preview = (launchUrl = `http://${HOST}:8080/index.html`, payload: object = {}) => ({
  version: 2,
  surfaceId: "a1",
  kind: "artifact-preview",
  payload: { launchUrl, expectedOrigin: `http://${HOST}:8080`, scopeId: "chat", mode: "full", ...payload },
});

const tab = (payload: object = {}) => ({
  version: 4,
  surfaceId: "a1",
  kind: "url-preview",
  payload: { url: "https://Site.test", scopeId: " chat ", ...payload },
});

it("reads what a surface shall show, and nothing that it does not know", () => {
  const buffer = new Uint8Array([9, 1, 2, 9]).buffer;
  const data = new DataView(buffer, 1, 2);
  const request = html({ data, name: " C:\\x/ page.html ", mime: "TEXT/html; charset=utf-8", size: 5 });
  expect(parseNativeWorkbenchCreateRequest(request)).toEqual(
    html({ data: new Uint8Array([1, 2]), name: "page.html", allowRemoteResources: false }),
  );
  expect(parseNativeWorkbenchCreateRequest(preview())).toEqual(preview());
  expect(parseNativeWorkbenchCreateRequest(tab({ contextTargetRef: undefined }))).toEqual(
    tab({ url: "https://site.test/", scopeId: "chat" }),
  );
  expect(parseNativeWorkbenchCreateRequest(tab({ url: "about:blank" }))).toMatchObject({
    payload: { url: "about:blank" },
  });
});

const UNSUPPORTED = "Unsupported native Workbench request.";
const UNTRUSTED = "The artifact preview address is not a trusted loopback preview.";
const ADDRESS = "The Workbench address must be HTTP, HTTPS, or about:blank without embedded credentials.";
const EMPTY = "The HTML artifact is empty.";
it.each<[string, unknown]>([
  [UNSUPPORTED, html({}, { version: 2 })],
  [UNSUPPORTED, { ...tab(), version: 1 }],
  [UNSUPPORTED, { ...tab(), version: "4" }],
  ["Only HTML artifacts can use this native surface.", html({ mime: "text/plain" })],
  ["Choose a valid native Workbench surface.", html({}, { surfaceId: "-a" })],
  [EMPTY, html({ data: "<p>" })],
  [EMPTY, html({ data: new Uint8Array(new ArrayBuffer(8), 4, 0) })],
  ["The HTML artifact exceeds the 5 MiB preview limit.", html({ data: new Uint8Array(5_242_881) })],
  ["The HTML artifact name is invalid.", html({ name: "//" })],
  ["The Workbench scope is invalid.", html({ scopeId: "a\u0000b" })],
  [UNTRUSTED, preview(`https://${HOST}:8080/`)],
  [UNTRUSTED, preview(`http://${HOST}:80/`)],
  [UNTRUSTED, preview(`http://${HOST}:8080/?a`)],
  [UNTRUSTED, preview(`http://${HOST.slice(1)}:8080/`)],
  ["The artifact preview origin does not match its launch address.", preview(`http://${HOST}:8081/`)],
  ["Choose a supported Workbench preview mode.", preview(undefined, { mode: "half" })],
  [ADDRESS, tab({ url: "https://ada:secret@site.test/" })],
  [ADDRESS, tab({ url: "https://site.test/\t" })],
  [ADDRESS, tab({ url: "about:blank#" })],
  ["The browser context is invalid.", tab({ contextTargetRef: "page\u007f" })],
])("refuses a surface with: %s (%#)", (message, request) => {
  expect(() => parseNativeWorkbenchCreateRequest(request)).toThrow(new Error(message));
});

const act = (action: string, fields: object = {}) => ({ version: 3, surfaceId: "a1", action, ...fields });

it.each([
  [act("navigate", { url: "http://site.test" }), act("navigate", { url: "http://site.test/" })],
  [act("find", { query: "" }), act("find", { query: "" })],
  [act("find-next", { forward: undefined }), act("find-next")],
  [act("zoom", { zoomFactor: 3, more: 1 }), act("zoom", { zoomFactor: 3 })],
  [act("download-open", { downloadId: "download-1" }), act("download-open", { downloadId: "download-1" })],
])("reads an action with its own field (%#)", (request, parsed) => {
  expect(parseNativeWorkbenchNavigationRequest(request)).toStrictEqual(parsed);
});

it.each([
  ["Unsupported native Workbench navigation request.", act("home")],
  [
    "The Workbench address must use HTTP or HTTPS without embedded credentials.",
    act("open-external", { url: "about:blank" }),
  ],
  [
    "This native Workbench navigation action does not accept an address.",
    act("reload", { url: "http://a.test" }),
  ],
  ["Choose a valid Workbench find query.", act("find", { query: "x".repeat(513) })],
  ["This native Workbench action does not accept a find query.", act("stop", { query: "" })],
  ["Choose a valid Workbench zoom factor.", act("zoom", { zoomFactor: 3.01 })],
  ["Choose a valid Workbench zoom factor.", act("zoom", { zoomFactor: Number.NaN })],
  ["This native Workbench action does not accept a download.", act("close", { downloadId: "d" })],
])("refuses an action with: %s (%#)", (message, request) => {
  expect(() => parseNativeWorkbenchNavigationRequest(request)).toThrow(new Error(message));
});

it("reads answers and places exactly", () => {
  const response = { version: 4, surfaceId: "a", requestId: "0f".repeat(18), allow: true };
  expect(parseNativeWorkbenchPermissionResponse(response)).toEqual(response);
  const upperCase = { ...response, requestId: "0F".repeat(18) };
  expect(() => parseNativeWorkbenchPermissionResponse(upperCase)).toThrow("response is invalid");

  const rect = { surfaceId: "a", x: -5, y: 0.5, width: -1, height: 9, visible: false };
  expect(parseNativeWorkbenchSurfaceRectRequest(rect)).toEqual(rect);
  const text = { ...rect, x: "0" };
  expect(() => parseNativeWorkbenchSurfaceRectRequest(text)).toThrow("x coordinate is invalid");
});
