import { fromBase64, type WirePlace, type WirePointer } from "../wire.ts";
import type { HostLine } from "./host-line.ts";
import { describeKey } from "./keys.ts";
import { isPasting, PasteCatcher } from "./paste-catcher.ts";

/** What the browser gives a canvas so that an input method can write into it. */
interface EditContext extends EventTarget {
  updateText(start: number, end: number, text: string): void;
}
declare const EditContext: new () => EditContext;

interface TextUpdate extends Event {
  readonly text: string;
}

interface Canvas {
  readonly element: HTMLCanvasElement;
  readonly paint: CanvasRenderingContext2D | null;
  lastFrame: number;
}

const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
/** In the order of the bits that tell which are held. */
const HELD = ["left", "right", "middle", "back", "forward"] as const;

const pressedButton = ({ button }: MouseEvent) => BUTTONS[button] ?? "none";
/** The browser needs this: otherwise it takes a drag for a mouse that only passes by. */
const heldButton = ({ buttons }: MouseEvent) => HELD.find((_, bit) => buttons & (1 << bit)) ?? "none";

/** Shows embedded views on top of the page that owns their window, and passes on what the user does to them. */
export class ViewCanvases {
  readonly #line: HostLine;
  readonly #place = document.createElement("pellowmarsh-views");
  readonly #root = this.#place.attachShadow({ mode: "closed" });
  readonly #canvases = new Map<number, Canvas>();
  readonly #pastes: PasteCatcher;
  /** The view that had the keyboard when the window went away. */
  #keyboardBefore: number | null = null;

  constructor(line: HostLine) {
    this.#line = line;
    this.#pastes = new PasteCatcher(line, this.#root);
    // For a menu's paste command. The main process sends it after this, and it arrives in the catcher's field.
    Reflect.set(globalThis, "hostCatchPaste", (view: number) => {
      const element = this.#canvases.get(view)?.element;
      if (element) this.#pastes.catch(view, element, null);
    });
    line.listen((message) => {
      if (message.kind === "placeView") this.#put(message.place);
      else if (message.kind === "dropView") this.#drop(message.view, message.isAway);
      else if (message.kind === "focusView") this.#focus(message.view);
      else if (message.kind === "drawView") void this.#draw(message.view, message.frame, message.jpeg);
      else if (message.kind === "viewCursor") {
        this.#canvases.get(message.view)?.element.style.setProperty("cursor", message.cursor);
      }
    });
  }

  /** Whether an event of the page happened on a view. */
  owns(target: EventTarget | null): boolean {
    return target === this.#place;
  }

  #put(place: WirePlace): void {
    // A page may have replaced its whole document meanwhile.
    if (!this.#place.isConnected) document.documentElement.append(this.#place);
    const { element } = this.#canvases.get(place.view) ?? this.#make(place.view);
    element.style.cssText = `position:fixed;outline:none;left:${place.x}px;top:${place.y}px;
      width:${place.width}px;height:${place.height}px;z-index:${2_000_000_000 + place.order};
      border-radius:${place.radius}px;cursor:${element.style.cursor}`;
    if (this.#keyboardBefore !== place.view) return;
    this.#keyboardBefore = null;
    // The user may write elsewhere by now.
    if (document.activeElement === document.body) element.focus({ preventScroll: true });
  }

  #make(view: number): Canvas {
    const element = document.createElement("canvas");
    element.tabIndex = 0;
    const canvas: Canvas = { element, paint: element.getContext("2d"), lastFrame: 0 };
    this.#canvases.set(view, canvas);
    this.#root.append(element);
    this.#passPointer(view, element);
    this.#passKeys(view, element);
    return canvas;
  }

  #drop(view: number, isAway: boolean): void {
    const element = this.#canvases.get(view)?.element;
    if (isAway && element && this.#root.activeElement === element) this.#keyboardBefore = view;
    element?.remove();
    this.#canvases.delete(view);
  }

  #focus(view: number | null): void {
    const active = this.#root.activeElement;
    if (view !== null) this.#canvases.get(view)?.element.focus({ preventScroll: true });
    else if (active instanceof HTMLElement) active.blur();
  }

  async #draw(view: number, frame: number, jpeg: string): Promise<void> {
    const picture = await createImageBitmap(new Blob([fromBase64(jpeg)], { type: "image/jpeg" }));
    const canvas = this.#canvases.get(view);
    if (canvas?.paint && frame > canvas.lastFrame) {
      canvas.lastFrame = frame;
      if (canvas.element.width !== picture.width) canvas.element.width = picture.width;
      if (canvas.element.height !== picture.height) canvas.element.height = picture.height;
      canvas.paint.drawImage(picture, 0, 0);
    }
    picture.close();
    this.#line.tell({ kind: "viewDrawn", view, frame });
  }

  #passPointer(view: number, element: HTMLCanvasElement): void {
    const pass = (type: WirePointer["type"], event: MouseEvent, wheel?: WheelEvent) => {
      const isOutside = event.type === "mouseleave";
      this.#line.tell({
        kind: "viewPointer",
        view,
        pointer: {
          type,
          x: isOutside ? -1 : event.offsetX,
          y: isOutside ? -1 : event.offsetY,
          button:
            type === "mousePressed" || type === "mouseReleased" ? pressedButton(event) : heldButton(event),
          buttons: event.buttons,
          clickCount: type === "mousePressed" || type === "mouseReleased" ? event.detail : 0,
          modifiers: modifiersOf(event),
          deltaX: wheel?.deltaX ?? 0,
          deltaY: wheel?.deltaY ?? 0,
        },
      });
    };
    // A drag that leaves the view still belongs to it.
    element.addEventListener("pointerdown", (event) => element.setPointerCapture(event.pointerId));
    element.addEventListener("mousedown", (event) => pass("mousePressed", event));
    element.addEventListener("mouseup", (event) => {
      // Else the browser would also go back or forward in the window.
      if (event.button > 2) event.preventDefault();
      pass("mouseReleased", event);
    });
    element.addEventListener("mousemove", (event) => pass("mouseMoved", event));
    // Else what opens under the mouse would stay open.
    element.addEventListener("mouseleave", (event) => pass("mouseMoved", event));
    element.addEventListener("contextmenu", (event) => event.preventDefault());
    element.addEventListener(
      "wheel",
      (event) => {
        event.preventDefault();
        pass("mouseWheel", event, event);
      },
      { passive: false },
    );
  }

  #passKeys(view: number, element: HTMLCanvasElement): void {
    const tell = (text: string, isComposing: boolean) =>
      this.#line.tell({ kind: "viewText", view, text, isComposing });
    for (const name of ["focus", "blur"] as const) {
      element.addEventListener(name, () => {
        if (!this.#pastes.isOpen) this.#line.tell({ kind: "viewFocus", view, hasFocus: name === "focus" });
      });
    }
    for (const [name, type] of [
      ["keydown", "down"],
      ["keyup", "up"],
    ] as const) {
      element.addEventListener(name, (event) => {
        if (event.isComposing || event.key === "Process") return;
        if (type === "down" && isPasting(event)) {
          return this.#pastes.catch(view, element, describeKey(event));
        }
        event.preventDefault();
        this.#line.tell({ kind: "viewKey", view, type, press: describeKey(event) });
      });
    }

    // Without it an input method has nothing to write into; plain keys have been passed on already.
    const context = new EditContext();
    Reflect.set(element, "editContext", context);
    let composed = "";
    let isComposing = false;
    context.addEventListener("compositionstart", () => {
      isComposing = true;
      composed = "";
    });
    context.addEventListener("textupdate", (event) => {
      composed = (event as TextUpdate).text;
      tell(composed, isComposing);
    });
    context.addEventListener("compositionend", () => {
      isComposing = false;
      tell(composed, false);
      context.updateText(0, Number.MAX_SAFE_INTEGER, "");
    });
  }
}

function modifiersOf(event: MouseEvent): number {
  return (
    (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0)
  );
}
