import { isListCloser, type PopUpItem } from "../wire.ts";
import type { HostLine } from "./host-line.ts";

/**
 * The browser of the views shows no lists of options. So this tells which one has opened, and selects there what the user has
 * chosen in the window.
 */
export function watchLists(line: HostLine): void {
  let list: HTMLSelectElement | null = null;
  let entries: readonly Element[] = [];
  let isTold = false;
  const look = (target: EventTarget | undefined) => {
    const pressed = target instanceof Element ? target.closest("select:open") : null;
    const open = pressed ?? document.querySelector("select:open");
    if (isTold && open === list) return;
    // A list that the page itself draws is a part of it like any other.
    if (!(open instanceof HTMLSelectElement) || getComputedStyle(open).appearance === "base-select") return;
    isTold = true;
    list = open;
    entries = [...open.querySelectorAll("option, optgroup, hr")].filter(isShown);
    const current = entries.indexOf(open.selectedOptions[0] ?? open);
    line.tell({ kind: "openList", items: entries.map(describe), current: current < 0 ? null : current });
  };
  addEventListener(
    "keydown",
    (event) => {
      if (!event.isTrusted || !isTold || !isListCloser(event)) return;
      // With this key, the page would close its dialog, or whatever else the list is in.
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
  // The engine opens a list after the page's own handlers, which may open one too.
  for (const name of ["mousedown", "keydown", "keypress", "click"] as const) {
    addEventListener(
      name,
      (event) => {
        if (!event.isTrusted) return;
        isTold &&= list?.matches(":open") === true;
        setTimeout(look, 0, event.composedPath()[0]);
      },
      { capture: true },
    );
  }
  // The main process asks with this where the list is.
  Reflect.set(globalThis, "hostOpenList", () => list);
  line.listen((message) => {
    if (message.kind !== "chooseOption") return;
    const option = entries[message.item];
    if (!list?.isConnected || !(option instanceof HTMLOptionElement) || option.selected) return;
    option.selected = true;
    list.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
    list.dispatchEvent(new Event("change", { bubbles: true }));
  });
}

function isShown(entry: Element): boolean {
  const group = entry.closest("optgroup");
  return [entry, group].every((element) => !element || getComputedStyle(element).display !== "none");
}

function describe(entry: Element): PopUpItem | null {
  if (entry instanceof HTMLOptGroupElement) return { label: entry.label, isEnabled: false, rank: "heading" };
  if (!(entry instanceof HTMLOptionElement)) return null;
  const group = entry.closest("optgroup");
  const isEnabled = !entry.disabled && !group?.disabled;
  return { label: entry.label, isEnabled, rank: group ? "below" : undefined };
}
