import { expect, it } from "vitest";
import {
  parseAnnotationFocusRequest,
  parseNativeWorkbenchAnnotationOverlayCloseRequest as parseClose,
  parseNativeWorkbenchAnnotationOverlayMessage as parseMessage,
  parseNativeWorkbenchAnnotationModeRequest as parseMode,
  parseNativeWorkbenchAnnotationSelection as parseSelection,
  parseNativeWorkbenchAnnotationOverlayShowRequest as parseShow,
} from "./native-workbench-annotation-contract.ts";

const surface = { version: 4, surfaceId: "tab" };
const note = { ...surface, selectionId: "s", annotationId: "a" };
const names = ["targetLabel", "contextLabel", "bodyLabel", "placeholder"];
const others = ["newlineHint", "cancelLabel", "submitLabel", "emptyBodyMessage"];
const copyOf = (text: string) => Object.fromEntries([...names, ...others].map((name) => [name, text]));
const editorState = { batchCount: 0, busy: false };
const size = (height: unknown) => ({ version: 2, type: "content-size", height });
const element = {
  ...{ tagName: "my-box", elementPath: "html", locatorHint: "", selectionText: "" },
  ...{ rect: { x: -1_000_000, y: 0, width: -5, height: 1 }, viewportWidth: 1, viewportHeight: 1 },
};

it("reads what is asked and told, in one shape", () => {
  expect(parseShow(note)).toEqual({ ...note, initialBody: "" });
  const copy = copyOf(` a\t\u0007 ${" ".repeat(300)}b `);
  const asked = { ...note, overlayCopyVersion: 1, copy, overlayEditorVersion: 2, editorState };
  expect(parseShow(asked)).toEqual({ ...asked, initialBody: "", copy: copyOf("a b") });
  expect(parseClose({ ...surface, annotationId: undefined, rearm: true })).toEqual({
    ...surface,
    rearm: true,
  });
  expect(parseSelection({ ...element, ok: true })).toEqual({
    ...element,
    rect: { ...element.rect, width: 0 },
  });
  const heights = [0, 47.2, 100.2, 320.5, 100_000].map((height) => parseMessage(size(height)));
  expect(heights).toEqual([48, 48, 101, 320, 320].map(size));
});

it("measures a note in bytes", () => {
  const write = (body: string) => () => parseMessage({ version: 1, type: "submit", body });
  expect(write("x".repeat(16_384))).not.toThrow();
  expect(write("😀".repeat(4096))).not.toThrow();
  for (const body of ["x".repeat(16_385), "語".repeat(5462), "\ud800".repeat(5462)]) {
    expect(write(body)).toThrow("The native Workbench annotation body is invalid.");
  }
});

const COPY = "The native Workbench annotation overlay copy is invalid.";
const VERSION = "The native Workbench annotation editor version is invalid.";
const STATE = "The native Workbench annotation editor state is invalid.";
const SELECTION = "The native Workbench DOM selection is invalid.";
const ACTION = "The trusted annotation overlay action is invalid.";
const MESSAGE = "The trusted annotation overlay message is invalid.";
const withState = (more: object) => ({
  ...note,
  overlayEditorVersion: 2,
  editorState: { ...editorState, ...more },
});

it.each<[(value: unknown) => unknown, unknown, string]>([
  [parseMode, { version: 2, surfaceId: "tab", enabled: true }, "annotation mode request is invalid."],
  [parseMode, { ...surface, enabled: true, more: undefined }, "annotation mode request is invalid."],
  [parseMode, { version: 3, surfaceId: "-", enabled: 1 }, "The native Workbench annotation mode is invalid."],
  [parseMode, { version: 3, surfaceId: "-", enabled: true }, "Choose a valid native Workbench surface."],
  [parseShow, { ...note, overlayCopyVersion: 1 }, COPY],
  [parseShow, { ...note, copy: copyOf("a") }, COPY],
  [parseShow, { ...note, surfaceId: "-", overlayCopyVersion: 1, copy: { ...copyOf("a"), more: "a" } }, COPY],
  [parseShow, { ...note, overlayCopyVersion: 1, copy: copyOf("\n") }, COPY],
  [parseShow, { ...note, overlayEditorVersion: 1, editorState }, VERSION],
  [parseShow, { ...note, overlayEditorVersion: 2 }, VERSION],
  [parseShow, withState({ batchCount: 17 }), STATE],
  [parseShow, withState({ batchCount: 1.5 }), STATE],
  [parseShow, withState({ error: "x".repeat(1001) }), STATE],
  [parseShow, withState({ theme: "Dark" }), STATE],
  [parseShow, { ...note, selectionId: "s\n", annotationId: "" }, "selection identifier is invalid."],
  [parseClose, { ...surface, rearm: false }, "overlay close request is invalid."],
  [parseMessage, size(-1), "The trusted annotation overlay size is invalid."],
  [parseMessage, size(Number.NaN), "The trusted annotation overlay size is invalid."],
  [parseMessage, { version: 2, type: "submit", body: "" }, ACTION],
  [parseMessage, { version: 1, type: "cancel", body: "" }, MESSAGE],
  [parseMessage, { version: "2", type: "draft-changed", body: "" }, MESSAGE],
  [parseSelection, { ...element, tagName: "DIV" }, SELECTION],
  [parseSelection, { ...element, elementPath: "" }, SELECTION],
  [parseSelection, { ...element, viewportWidth: 0 }, SELECTION],
  [parseSelection, { ...element, ok: false }, SELECTION],
  [parseSelection, { ...element, rect: { ...element.rect, x: -1_000_001 } }, SELECTION],
  [parseAnnotationFocusRequest, null, "Invalid annotation focus request."],
  [
    parseAnnotationFocusRequest,
    { surfaceId: "tab", targetRef: "", locatorHint: "", pagePath: null },
    "Invalid annotation page path.",
  ],
])("refuses what %o would have to guess about: %o", (parse, value, message) => {
  expect(() => parse(value)).toThrow(message);
});
