/*
 * Joins two lines: events from the page's own world become messages to the main process, and its
 * decisions go back as answer events under the same id. A capture is granted differently: its
 * first picture creates a canvas, which is handed over before the answer, and later pictures are
 * drawn on that same canvas.
 */
import { fromBase64, type PermissionCall, toBase64 } from "../wire.ts";
import type { HostLine } from "./host-line.ts";

interface Copied {
  readonly text: string;
  readonly picture: Uint8Array | null;
}

/**
 * Passes the calls of a stranger's page on to the main process. What can be known here is not taken from the page: whether the
 * user has just done something, and the pictures of what it may capture.
 */
export function answerPermissionCalls(host: HostLine, name: string): void {
  let known: EventTarget | null = null;
  addEventListener(name, (event) => {
    const line = (event as FocusEvent).relatedTarget;
    // The page's script offers its line again before each call. Connecting it twice would pass
    // every call on twice.
    if (!line || line === known) return;
    known = line;
    connect(host, line);
  });
}

function connect(host: HostLine, line: EventTarget): void {
  const captures = new Map<number, CanvasRenderingContext2D>();
  const answer = (id: number, isAllowed: boolean) =>
    line.dispatchEvent(new CustomEvent("answer", { detail: { id, isAllowed } }));

  line.addEventListener("copied", (event) => {
    const { text, picture } = (event as CustomEvent<Copied>).detail;
    host.tell({ kind: "copied", text, picture: picture ? toBase64(picture) : "" });
  });
  line.addEventListener("call", (event) => {
    const { id, call } = (event as CustomEvent<{ id: number; call: PermissionCall }>).detail;
    if (call.for === "captureEnd") captures.delete(id);
    host.tell({ kind: "permission", id, call, hasGesture: navigator.userActivation.isActive });
  });

  host.listen(async (message) => {
    if (message.kind === "permission") answer(message.id, message.isAllowed);
    if (message.kind !== "drawCapture") return;
    const { capture, jpeg } = message;
    const picture = await createImageBitmap(new Blob([fromBase64(jpeg)]));
    const known = captures.get(capture);
    const context = known ?? document.createElement("canvas").getContext("2d");
    if (!context) return;
    const { canvas } = context;
    // Setting a size clears the canvas, even to the same value, so it happens only on a change.
    if (canvas.width !== picture.width || canvas.height !== picture.height) {
      Object.assign(canvas, { width: picture.width, height: picture.height });
    }
    context.drawImage(picture, 0, 0);
    host.tell({ kind: "captureDrawn", capture });
    if (known) return;
    captures.set(capture, context);
    // Has to come before the answer, since the other side hands on the canvas that it received
    // last.
    line.dispatchEvent(new FocusEvent("canvas", { relatedTarget: canvas }));
    answer(capture, true);
  });
}
