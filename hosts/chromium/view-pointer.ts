import type { Protocol } from "devtools-protocol";
import type { ChromiumPage } from "./page.ts";
import type { Session } from "./protocol.ts";
import type { WirePointer } from "./wire.ts";

/**
 * The user's mouse in a view. What a page lets them drag would leave with the system's own drag, which never ends where
 * there is no display. So the browser hands it over while a button is held, and it is carried here.
 */
export class ViewPointer {
  readonly #page: ChromiumPage;
  #carried: Protocol.Input.DragData | null = null;
  #hasEntered = false;
  #isHeld = false;
  /** Escape, or the view's end, is for this press and whatever the page still makes of it. */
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
    // The page would take the button for released that the agent holds in it.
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

  /** The user has given up what they drag, or the view has gone from under it. Answers whether there was anything. */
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
    // The user was quicker than the page.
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

  /** The agent carries what it drags by itself. */
  async #release(): Promise<void> {
    this.#isHeld = false;
    try {
      const { session } = await this.#page.target.ready;
      // Its answer comes once the page has begun whatever the last movement began.
      await session.send("Runtime.evaluate", { expression: "0" });
    } catch {
      // The page has another document, or has gone with the click.
    }
    if (this.#isHeld) return;
    this.#mayDrag = false;
    this.#page.command("Input.setInterceptDrags", { enabled: false });
  }
}
