import type { Protocol } from "devtools-protocol";
import type { ChromiumPage } from "./page.ts";
import type { Session } from "./protocol.ts";
import type { WirePointer } from "./wire.ts";

/**
 * The user's mouse in a view. When they drag something in a page, the browser would begin a drag of the system, which never ends
 * where there is no display. So while a button is held, the browser hands over what is dragged, and this class carries it.
 */
export class ViewPointer {
  readonly #page: ChromiumPage;
  #carried: Protocol.Input.DragData | null = null;
  #hasEntered = false;
  #isHeld = false;
  /**
   * Whether this press may still drag something. After Escape or the view's end it may not, whatever the page still makes of it.
   */
  #mayDrag = false;
  #released: WirePointer | null = null;

  constructor(page: ChromiumPage) {
    this.#page = page;
    page.target.ready
      .then(({ session }) => session.on("Input.dragIntercepted", ({ data }) => this.#take(session, data)))
      .catch(() => {});
  }

  pass(pointer: WirePointer): void {
    const { buttons, type } = pointer;
    // The agent holds a button in this page. With this movement, the page would believe that the button is up.
    if (type === "mouseMoved" && buttons === 0 && this.#page.devTools.holdsButton) return;
    if (type === "mousePressed") {
      this.#isHeld = true;
      this.#mayDrag = true;
      this.#page.command("Input.setInterceptDrags", { enabled: true });
    }
    if (this.#carried) this.#carry(this.#carried, pointer);
    else this.#page.command("Input.dispatchMouseEvent", pointer);
    if (type !== "mouseReleased") return;
    this.#released = pointer;
    void this.#release();
  }

  /** The user has given up what they drag, or the view has gone. Answers whether anything was dragged. */
  cancel(): boolean {
    const data = this.#carried;
    this.#mayDrag = false;
    if (!data) return false;
    this.#carried = null;
    this.#hasEntered = false;
    this.#page.command("Input.dispatchDragEvent", { type: "dragCancel", x: 0, y: 0, data });
    return true;
  }

  /** The view has gone, and will never hear of the button's release. */
  leave(): void {
    this.cancel();
    if (this.#isHeld) void this.#release();
  }

  #take(session: Session, data: Protocol.Input.DragData): void {
    if (!this.#mayDrag) session.command("Input.dispatchDragEvent", { type: "dragCancel", x: 0, y: 0, data });
    else if (this.#isHeld) this.#carried = data;
    // The user has let go before the page has begun the drag.
    else if (this.#released) this.#carry(data, this.#released);
  }

  #carry(data: Protocol.Input.DragData, { type, x, y, modifiers }: WirePointer): void {
    const place = { x, y, modifiers, data };
    if (!this.#hasEntered) this.#page.command("Input.dispatchDragEvent", { type: "dragEnter", ...place });
    this.#hasEntered = true;
    this.#page.command("Input.dispatchDragEvent", { type: "dragOver", ...place });
    if (type !== "mouseReleased") return;
    this.#page.command("Input.dispatchDragEvent", { type: "drop", ...place });
    this.#carried = null;
    this.#hasEntered = false;
  }

  /** The browser hands over no more drags after this: the agent carries what it drags by itself. */
  async #release(): Promise<void> {
    this.#isHeld = false;
    try {
      const { session } = await this.#page.target.ready;
      // The page answers this once it has begun what the last movement leads to.
      await session.send("Runtime.evaluate", { expression: "0" });
    } catch {
      // The page has another document, or has gone with the click.
    }
    if (this.#isHeld) return;
    this.#mayDrag = false;
    this.#page.command("Input.setInterceptDrags", { enabled: false });
  }
}
