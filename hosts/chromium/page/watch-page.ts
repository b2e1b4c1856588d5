import type { WireMenu } from "../wire.ts";
import { isEditable } from "./editable.ts";
import { holdOwnDocuments } from "./hold-documents.ts";
import type { HostLine } from "./host-line.ts";
import { watchLists } from "./open-list.ts";
import { watchForms } from "./watch-forms.ts";

/** How often to tell of a drag: every movement would be too much. */
const DRAG_NEWS_MS = 100;

/** Tells the main process what the user does to a page and its window, as far as the browser's protocol does not. */
export function watchPage(line: HostLine, place: "window" | "view"): void {
  watchMouse(line);
  for (const name of ["keydown", "mousedown", "click"] as const) {
    addEventListener(name, (event) => event.isTrusted && line.tell({ kind: "press" }), { capture: true });
  }
  holdOwnDocuments(line);
  watchForms(line);
  watchWheel(line);
  watchMenu(line);
  guardDrops();
  if (place === "view") {
    watchCopies(line);
    watchLists(line);
  }
  if (window !== window.top) return;

  addEventListener("fullscreenchange", () =>
    line.tell({ kind: "fullScreen", entered: document.fullscreenElement !== null }),
  );
  requestAnimationFrame(() => line.tell({ kind: "painted" }));
  if (place === "view") watchCursor(line);
  else watchWindow(line);
}

function watchWheel(line: HostLine): void {
  addEventListener(
    "wheel",
    (event) => {
      // Two fingers on a touchpad send the same in small pieces; that is for the browser.
      if (!event.isTrusted || !event.ctrlKey || event.defaultPrevented || Math.abs(event.deltaY) < 40) return;
      event.preventDefault();
      line.tell({ kind: "wheelZoom", direction: event.deltaY < 0 ? "in" : "out" });
    },
    { passive: false },
  );
}

function watchMenu(line: HostLine): void {
  addEventListener("contextmenu", (event) => {
    // A page that has its own menu prevents the event.
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    if (window !== window.top) keepFocusForMenu();
    const { screenX: x, screenY: y, button } = event;
    line.tell({ kind: "menu", menu: describeMenu(event), place: { x, y, isByKey: button !== 2 } });
  });
}

function guardDrops(): void {
  for (const name of ["dragover", "drop"] as const) {
    const guard = (event: DragEvent) => {
      if (event.defaultPrevented || !event.dataTransfer) return;
      const types = event.dataTransfer.types;
      // Left alone, the browser would open the file or the link in place of the page.
      if (types.includes("Files") || (types.includes("text/uri-list") && !isEditable(event.target))) {
        event.preventDefault();
        event.dataTransfer.dropEffect = "none";
      }
    };
    // A page may take what is dropped on its window, so its own listeners there come first.
    const comeLast = () => {
      removeEventListener(name, guard);
      addEventListener(name, guard);
    };
    addEventListener(name, comeLast, { capture: true });
  }
}

function watchWindow(line: HostLine): void {
  const darkness = matchMedia("(prefers-color-scheme: dark)");
  const tellDarkness = () => line.tell({ kind: "darkness", isDark: darkness.matches });
  tellDarkness();
  darkness.addEventListener("change", tellDarkness);
  const tellFocus = () => line.tell({ kind: "focus", hasFocus: document.hasFocus() });
  const tellShape = () =>
    line.tell({ kind: "shape", width: innerWidth, height: innerHeight, x: screenX, y: screenY });
  line.tell({ kind: "density", density: devicePixelRatio });
  tellFocus();
  addEventListener("focus", tellFocus);
  addEventListener("blur", tellFocus);
  addEventListener("resize", tellShape);
  // Nothing tells that a window was moved; the pointer comes back into it afterwards.
  document.addEventListener("mouseenter", tellShape);
  document.addEventListener("visibilitychange", () =>
    line.tell({ kind: "visibility", isVisible: document.visibilityState === "visible" }),
  );
  // The question that follows is the only moment at which closing can still be stopped.
  addEventListener("beforeunload", (event) => event.preventDefault());
}

function watchMouse(line: HostLine): void {
  let isHeld = false;
  let draggedAt = Number.NEGATIVE_INFINITY;
  const hear = ({ buttons, isTrusted, timeStamp, type }: MouseEvent) => {
    if (!isTrusted) return;
    const wasHeld = isHeld;
    isHeld = buttons !== 0;
    if (type === "mousedown") line.tell({ kind: "mouse", does: "press" });
    else if (!isHeld && wasHeld) line.tell({ kind: "mouse", does: "release" });
    else if (isHeld && timeStamp - draggedAt > DRAG_NEWS_MS) {
      draggedAt = timeStamp;
      line.tell({ kind: "mouse", does: "drag" });
    }
  };
  for (const name of ["mousedown", "mousemove", "mouseup"] as const) {
    addEventListener(name, hear, { capture: true, passive: true });
  }
}

/** The browser of embedded pages has a clipboard of its own, so that of the system has to be told. */
function watchCopies(line: HostLine): void {
  for (const name of ["copy", "cut"] as const) {
    addEventListener(name, (event) => {
      if (!event.isTrusted) return;
      const chosen = event.defaultPrevented && event.clipboardData?.getData("text/plain");
      const text = chosen || String(getSelection() ?? "") || selectionOfField(event.target);
      if (text) line.tell({ kind: "copied", text });
    });
  }
}

/** A frame forgets which of its fields had the focus while a menu of the window above it has the keyboard. */
function keepFocusForMenu(): void {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement)) return;
  addEventListener("focus", () => document.activeElement === document.body && focused.focus(), {
    once: true,
  });
}

function watchCursor(line: HostLine): void {
  let last = "";
  addEventListener(
    "mousemove",
    (event) => {
      if (!(event.target instanceof Element)) return;
      let cursor = getComputedStyle(event.target).cursor;
      if (cursor === "auto") cursor = isOverText(event) ? "text" : "default";
      if (cursor === last) return;
      last = cursor;
      line.tell({ kind: "cursor", cursor });
    },
    { capture: true, passive: true },
  );
}

function isOverText(event: MouseEvent): boolean {
  if (isEditable(event.target)) return true;
  const place = document.caretPositionFromPoint(event.clientX, event.clientY);
  if (place?.offsetNode.nodeType !== Node.TEXT_NODE) return false;
  const range = document.createRange();
  range.selectNodeContents(place.offsetNode);
  return [...range.getClientRects()].some(
    ({ left, right, top, bottom }) =>
      event.clientX >= left && event.clientX <= right && event.clientY >= top && event.clientY <= bottom,
  );
}

function describeMenu(event: MouseEvent): WireMenu {
  const target = event.target;
  const editable = isEditable(target);
  const selectedText = String(getSelection() ?? "") || selectionOfField(target);
  const can = (command: string) => document.queryCommandEnabled(command);
  return {
    x: event.clientX,
    y: event.clientY,
    link: target instanceof Element ? (target.closest<HTMLAnchorElement>("a[href]")?.href ?? "") : "",
    mediaType: mediaTypeOf(target),
    editable,
    selectedText,
    can: {
      undo: can("undo"),
      redo: can("redo"),
      cut: editable && selectedText !== "",
      copy: selectedText !== "",
      paste: editable,
      selectAll: true,
    },
  };
}

function mediaTypeOf(target: EventTarget | null): WireMenu["mediaType"] {
  if (target instanceof HTMLImageElement) return "image";
  if (target instanceof HTMLVideoElement) return "video";
  if (target instanceof HTMLAudioElement) return "audio";
  if (target instanceof HTMLCanvasElement) return "canvas";
  return target instanceof HTMLEmbedElement || target instanceof HTMLObjectElement ? "plugin" : "none";
}

function selectionOfField(target: EventTarget | null): string {
  if (!(target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement)) return "";
  return target.value.slice(target.selectionStart ?? 0, target.selectionEnd ?? 0);
}
