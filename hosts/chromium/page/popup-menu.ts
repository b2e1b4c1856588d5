import type { PopUp } from "../wire.ts";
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
hr { margin: 5px 8px; border: 0; border-top: 1px solid var(--line); }
@media (forced-colors: active) { .item.current { outline: 2px solid Highlight; } }
`;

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
    // Before the page: what the user types into a menu is none of its business.
    addEventListener("keydown", (event) => this.#isOpen && this.#key(event), { capture: true });
    for (const event of ["blur", "pagehide", "resize"]) addEventListener(event, () => this.#close(null));
  }

  #open({ menu, items, at, zoom }: PopUp): void {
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
    ground.addEventListener("wheel", (event) => event.preventDefault(), { passive: false });
    this.#root.replaceChildren(ground);
    // A page's own modal dialog lets nothing outside it be used.
    (document.querySelector("dialog:modal") ?? document.documentElement).append(this.#place);
    ground.showPopover();
    this.#takeFocus(at?.isByKey === true, box);

    // The page's own zoom must not make the menu larger, so everything below is in the screen's measure.
    ground.style.setProperty("zoom", String(1 / zoom));
    const room = { width: innerWidth * zoom, height: innerHeight * zoom };
    const point = at
      ? { x: at.x - screenX - (outerWidth - room.width) / 2, y: at.y - screenY - (outerHeight - room.height) }
      : { x: this.#press.x * zoom, y: this.#press.y * zoom };
    const within = (start: number, own: number, all: number) => Math.max(4, Math.min(start, all - own - 4));
    box.style.left = `${within(point.x, box.offsetWidth, room.width)}px`;
    box.style.top = `${within(point.y, box.offsetHeight, room.height)}px`;
  }

  #item(item: PopUp["items"][number], index: number): HTMLElement {
    if (!item) return make("hr");
    const element = make("div", { className: "item", textContent: item.label });
    element.setAttribute("role", "menuitem");
    element.ariaDisabled = String(!item.isEnabled);
    if (!item.isEnabled) return element;
    element.tabIndex = -1;
    element.addEventListener("mousemove", () => this.#moveTo(element));
    element.addEventListener("mouseleave", () => this.#moveTo(undefined));
    element.addEventListener("click", () => this.#close(index));
    return element;
  }

  /** In a frame the keys would not come here. */
  #takeFocus(isByKey: boolean, box: HTMLElement): void {
    const before = document.activeElement;
    if (!isByKey && !(before instanceof HTMLIFrameElement)) return;
    this.#focusBefore = before instanceof HTMLElement ? before : null;
    box.focus();
    if (isByKey) this.#moveTo(this.#items[0]);
  }

  #moveTo(item: HTMLElement | undefined): void {
    this.#current?.classList.remove("current");
    this.#current = item;
    item?.classList.add("current");
    if (this.#focusBefore) item?.focus();
  }

  #key(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    const items = this.#items;
    const at = this.#current ? items.indexOf(this.#current) : -1;
    const { key } = event;
    if (key === "Escape" || key === "Tab") return this.#close(null);
    if (key === "Enter" || key === " ") return this.#current?.click();
    const count = items.length;
    const to = { ArrowDown: at + 1, ArrowUp: at < 0 ? count - 1 : at - 1, Home: 0, End: count - 1 }[key];
    if (to !== undefined) return this.#moveTo(items[(to + count) % count]);
    const named = [...items.slice(at + 1), ...items].find(
      ({ textContent }) => key.length === 1 && textContent?.toLowerCase().startsWith(key.toLowerCase()),
    );
    if (named) this.#moveTo(named);
  }

  #close(item: number | null): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#place.remove();
    this.#current = undefined;
    // First, because a command such as "paste" goes there.
    this.#focusBefore?.focus();
    this.#focusBefore = null;
    this.#line.tell({ kind: "popUpChoice", menu: this.#menu, item });
  }
}
