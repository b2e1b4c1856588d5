import type { ListPlace, PopUp } from "../wire.ts";
import type { HostLine } from "./host-line.ts";
import { dress, make } from "./look.ts";

const STYLE = `
.ground {
  position: fixed; inset: 0; width: auto; height: auto; margin: 0; padding: 0; border: 0; background: none;
  color: var(--text); cursor: default; user-select: none;
}
.menu {
  position: absolute; min-width: 190px; max-width: 420px; max-height: calc(100% - 8px); padding: 5px; overflow: auto;
  border: 1px solid var(--line); border-radius: 10px; outline: none; background: var(--panel);
  box-shadow: 0 8px 28px rgb(0 0 0 / 22%), 0 1px 3px rgb(0 0 0 / 12%);
}
.item { padding: 5px 12px; border-radius: 6px; outline: none; }
.item.current { background: var(--accent); color: var(--on-accent); }
.item[aria-disabled="true"] { color: var(--quiet); opacity: 0.7; }
.item.heading { color: var(--text); opacity: 1; font-weight: 600; }
.item.below { padding-left: 26px; }
hr { margin: 5px 8px; border: 0; border-top: 1px solid var(--line); }
@media (forced-colors: active) { .item.current { outline: 2px solid Highlight; } }
`;

/** The greatest height of a list. */
const LONGEST = 480;

/**
 * A menu at the pointer, drawn over the page and everything in it. It answers the keyboard while it is open. The focus
 * stays in the page, where the user sees what is selected, unless the keyboard has opened the menu: then a screen reader
 * has to follow.
 */
export class PopUpMenu {
  readonly #line: HostLine;
  readonly #place = document.createElement("pellowmarsh-menu");
  readonly #root = this.#place.attachShadow({ mode: "closed" });
  #menu = 0;
  #isOpen = false;
  #items: readonly HTMLElement[] = [];
  #current: HTMLElement | undefined;
  #focusBefore: HTMLElement | null = null;
  #press = { x: 0, y: 0 };
  /** Keys that went down in a menu, and come up after it has closed. */
  readonly #held = new Set<string>();
  /** What the user has typed of an item's name, and when. */
  #typed = { text: "", at: 0 };

  constructor(line: HostLine) {
    this.#line = line;
    dress(this.#root, STYLE);
    line.listen((message) => {
      if (message.kind === "popUp") this.#open(message.popUp);
      else if (message.kind === "closePopUp" && message.menu === this.#menu) this.#close(null);
    });
    const notePress = ({ clientX: x, clientY: y }: MouseEvent) => {
      this.#press = { x, y };
    };
    addEventListener("mousedown", notePress, { capture: true });
    // These come before the page's own listeners: what the user types into a menu is not the page's affair.
    const keyDown = (event: KeyboardEvent) =>
      this.#isOpen ? this.#key(event) : this.#held.delete(event.code);
    addEventListener("keydown", keyDown, { capture: true });
    addEventListener("keyup", (event) => this.#held.delete(event.code) && take(event), { capture: true });
    for (const event of ["blur", "pagehide", "resize"]) addEventListener(event, () => this.#close(null));
  }

  #open({ menu, items, at, list, zoom }: PopUp): void {
    this.#close(null);
    this.#menu = menu;
    this.#isOpen = true;
    const elements = items.map((item, index) => this.#item(item, index));
    this.#items = elements.filter(({ ariaDisabled }) => ariaDisabled === "false");
    const box = make("div", { className: "menu", tabIndex: -1 }, ...elements);
    box.setAttribute("role", "menu");
    const ground = make("div", { className: "ground", popover: "manual" }, box);
    ground.addEventListener("mousedown", (event) => {
      // Else the page would lose its focus, and what is selected there.
      event.preventDefault();
      if (event.target === ground) this.#close(null);
    });
    ground.addEventListener("contextmenu", (event) => event.preventDefault());
    const hold = (event: WheelEvent) => {
      const isOverMenu = event.target instanceof Node && box.contains(event.target);
      if (!isOverMenu || box.scrollHeight <= box.clientHeight) event.preventDefault();
    };
    ground.addEventListener("wheel", hold, { passive: false });
    this.#root.replaceChildren(ground);
    // A page's own modal dialog lets nothing outside it be used.
    (document.querySelector("dialog:modal") ?? document.documentElement).append(this.#place);
    ground.showPopover();
    this.#takeFocus(at?.isByKey === true, box);

    // The page's own zoom must not make the menu larger, so everything below is in the screen's measure.
    ground.style.setProperty("zoom", String(1 / zoom));
    const room = { width: innerWidth * zoom, height: innerHeight * zoom };
    if (list) return this.#putAt(list, elements, box, room);
    const point = at
      ? { x: at.x - screenX - (outerWidth - room.width) / 2, y: at.y - screenY - (outerHeight - room.height) }
      : { x: this.#press.x * zoom, y: this.#press.y * zoom };
    const within = (start: number, own: number, all: number) => Math.max(4, Math.min(start, all - own - 4));
    box.style.left = `${within(point.x, box.offsetWidth, room.width)}px`;
    box.style.top = `${within(point.y, box.offsetHeight, room.height)}px`;
  }

  /** Below its field, or above it where there is more room. */
  #putAt(
    { x, y, width, height, current }: ListPlace,
    elements: readonly HTMLElement[],
    box: HTMLElement,
    room: { readonly width: number; readonly height: number },
  ): void {
    box.style.minWidth = `${width}px`;
    const own = Math.min(box.offsetHeight, LONGEST);
    const [above, below] = [y - 4, room.height - y - height - 4];
    const isBelow = own <= below || below >= above;
    box.style.maxHeight = `${Math.min(isBelow ? below : above, LONGEST)}px`;
    box.style.top = `${isBelow ? y + height : y - Math.min(own, above)}px`;
    box.style.left = `${Math.max(4, Math.min(x, room.width - box.offsetWidth - 4))}px`;
    const item = current === null ? undefined : elements[current];
    if (item?.ariaDisabled === "false") this.#moveTo(item, "center");
  }

  #item(item: PopUp["items"][number], index: number): HTMLElement {
    if (!item) return make("hr");
    const element = make("div", { className: `item ${item.rank ?? ""}`, textContent: item.label });
    element.setAttribute("role", "menuitem");
    element.ariaDisabled = String(!item.isEnabled);
    if (!item.isEnabled) return element;
    element.tabIndex = -1;
    element.addEventListener("mousemove", () => this.#moveTo(element));
    element.addEventListener("mouseleave", () => this.#moveTo(undefined));
    element.addEventListener("click", () => this.#close(index));
    return element;
  }

  /** While a frame has the focus, the keys would not come here. */
  #takeFocus(isByKey: boolean, box: HTMLElement): void {
    const before = document.activeElement;
    if (!isByKey && !(before instanceof HTMLIFrameElement)) return;
    this.#focusBefore = before instanceof HTMLElement ? before : null;
    box.focus();
    if (isByKey) this.#moveTo(this.#items[0]);
  }

  #moveTo(item: HTMLElement | undefined, block: ScrollLogicalPosition = "nearest"): void {
    this.#current?.classList.remove("current");
    this.#current = item;
    item?.classList.add("current");
    item?.scrollIntoView({ block });
    if (this.#focusBefore) item?.focus();
  }

  #key(event: KeyboardEvent): void {
    take(event);
    this.#held.add(event.code);
    const items = this.#items;
    const at = this.#current ? items.indexOf(this.#current) : -1;
    const { key } = event;
    if (key === "Escape" || key === "Tab") return this.#close(null);
    const isTyping = event.timeStamp - this.#typed.at < 1000;
    if (key === "Enter" || (key === " " && !isTyping)) return this.#current?.click();
    const last = items.length - 1;
    const steps: Readonly<Record<string, number>> = {
      ArrowDown: at < last ? at + 1 : 0,
      ArrowUp: at > 0 ? at - 1 : last,
      PageDown: Math.min(at + 10, last),
      PageUp: Math.max(at - 10, 0),
      Home: 0,
      End: last,
    };
    const to = steps[key];
    if (to !== undefined) return this.#moveTo(items[to]);
    if (key.length === 1) this.#moveTo(this.#named(key, event.timeStamp, at) ?? this.#current);
  }

  /** The item that begins like what is being typed. The same letter again goes on to the next one. */
  #named(letter: string, now: number, at: number): HTMLElement | undefined {
    const before = now - this.#typed.at < 1000 ? this.#typed.text : "";
    const text = before === letter ? letter : before + letter;
    this.#typed = { text, at: now };
    const from = text.length > 1 ? Math.max(at, 0) : at + 1;
    return [...this.#items.slice(from), ...this.#items].find(({ textContent }) =>
      textContent?.toLowerCase().startsWith(text.toLowerCase()),
    );
  }

  #close(item: number | null): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#place.remove();
    this.#current = undefined;
    // The focus goes back first, because a command such as "paste" goes there.
    this.#focusBefore?.focus();
    this.#focusBefore = null;
    this.#line.tell({ kind: "popUpChoice", menu: this.#menu, item });
  }
}

function take(event: KeyboardEvent): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
