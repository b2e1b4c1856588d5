import type { MenuEntry, Menus } from "../platform/menus.ts";
import type { MenuRequest, Page } from "../platform/pages.ts";

/** The text menu that web pages otherwise lack: cut, copy, paste and select all. */
export function installTextContextMenu(page: Page, menus: Menus): void {
  page.menuRequested.listen((request) => showTextContextMenu(page, request, menus));
}

export function showTextContextMenu(page: Page, request: MenuRequest, menus: Menus): void {
  popupTextContextMenu(page, request, textMenuEntries(request), menus);
}

function textMenuEntries({ editable, selectedText, can }: MenuRequest): MenuEntry[] {
  const copy: MenuEntry = { kind: "command", command: "copy", enabled: can.copy };
  if (!editable) return selectedText ? [copy] : [];
  return [
    { kind: "command", command: "cut", enabled: can.cut },
    copy,
    { kind: "command", command: "paste", enabled: can.paste },
    { kind: "separator" },
    { kind: "command", command: "selectAll", enabled: can.selectAll },
  ];
}

/** Shows a menu for the page that asked for it, also when that page is embedded in another one's window. */
export function popupTextContextMenu(
  page: Page,
  request: Pick<MenuRequest, "frame">,
  entries: readonly MenuEntry[],
  menus: Menus,
): void {
  const window = page.isDestroyed ? null : page.window;
  if (entries.length === 0 || !window || window.isDestroyed) return;
  // Without the keyboard, Cut and Paste would go to the message field of the Control UI.
  if (!page.isFocused) page.focus();
  menus.popUpMenu(entries, window, request.frame);
}
