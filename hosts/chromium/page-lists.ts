import type { ChromiumPage } from "./page.ts";
import type { HostContext } from "./page-target.ts";
import { type FromPage, LIST_CLOSER } from "./wire.ts";

/** Shows the options of a view's field in its window: the browser of the views has none on the screen. */
export class PageLists {
  /** The last press in the page came from the user, and not from a DevTools client. */
  isUsersPress = false;
  readonly #page: ChromiumPage;
  #close = () => {};

  constructor(page: ChromiumPage) {
    this.#page = page;
    page.navigationCommitted.listen(({ isTopFrame }) => isTopFrame && this.#close());
    page.destroyed.listen(() => this.#close());
  }

  async opened(
    context: HostContext,
    { items, current }: Extract<FromPage, { kind: "openList" }>,
  ): Promise<void> {
    const { place, services, target, zoom } = this.#page;
    if (!this.isUsersPress) return;
    const field = await fieldIn(this.#page, context).catch(() => null);
    if (!field || !place.window) return;
    this.#page.command("Input.dispatchKeyEvent", { type: "rawKeyDown", ...LIST_CLOSER });
    const list = {
      x: place.bounds.x + field.x * zoom,
      y: place.bounds.y + field.y * zoom,
      width: field.width * zoom,
      height: field.height * zoom,
      current,
    };
    this.#close = services.menus.popUpList(place.window, items, list, (item) => {
      const frame = services.frames.find(context.frameId);
      if (frame) services.frames.pressed(frame);
      target.tellContext(context, { kind: "chooseOption", item });
    });
  }
}

/** Where the field with the open list is in its page. A frame of another site only knows where things are in itself. */
async function fieldIn({ services, target }: ChromiumPage, { session, id, frameId }: HostContext) {
  const { result } = await session.send("Runtime.evaluate", { expression: "hostOpenList()", contextId: id });
  const { model } = await session.send("DOM.getBoxModel", { objectId: result.objectId });
  let [x = 0, y = 0] = model.border;
  let inner = session;
  for (let frame = services.frames.find(frameId); frame?.parent; frame = frame.parent) {
    const outer = target.contextOf(frame.parent.id)?.session;
    if (!outer || outer === inner) continue;
    inner = outer;
    const { backendNodeId } = await outer.send("DOM.getFrameOwner", { frameId: frame.id });
    const [left = 0, top = 0] = (await outer.send("DOM.getBoxModel", { backendNodeId })).model.content;
    x += left;
    y += top;
  }
  return { x, y, width: model.width, height: model.height };
}
