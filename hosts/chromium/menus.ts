import type { MenuCommand, MenuEntry, Menus } from "../../app/platform/menus.ts";
import type { Frame } from "../../app/platform/pages.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import { isZoom, runZoom } from "../common/zoom.ts";
import type { Desk, DeskQuestion } from "./desk.ts";
import type { ChromiumPage } from "./page.ts";
import { ChromiumWindow } from "./window.ts";
import type { ListPlace, MenuPlace, PopUpItem } from "./wire.ts";
import type { Words } from "./words.ts";

/** The engine's names of what a menu's editing commands do. */
const EDITING = {
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  pasteAndMatchStyle: "PasteAndMatchStyle",
  delete: "Delete",
  selectAll: "SelectAll",
} as const;

const isEditing = (command: MenuCommand): command is keyof typeof EDITING => command in EDITING;

export interface MenusDeps {
  readonly desk: Desk;
  readonly words: Words;
  readonly focusedPage: () => ChromiumPage | null;
  readonly quit: () => void;
}

interface Choice extends PopUpItem {
  readonly run: () => void;
}

/** Menus open in the window's own page, at the pointer. The application's menu, which only macOS has, is on the desk. */
export class ChromiumMenus implements Menus {
  readonly #deps: MenusDeps;
  #removeMenu: () => void = () => {};
  #removePopUp: () => void = () => {};
  #lastPopUp = 0;

  constructor(deps: MenusDeps) {
    this.#deps = deps;
  }

  setApplicationMenu(entries: readonly MenuEntry[] | null): void {
    this.#removeMenu();
    this.#removeMenu = () => {};
    if (!entries) return;
    const choices = this.#choices(entries, this.#deps.focusedPage).filter((choice) => choice !== null);
    this.#removeMenu = this.#deps.desk.offer(describe("Application menu", choices), (button) =>
      choices[button]?.run(),
    );
  }

  popUpMenu(entries: readonly MenuEntry[], window: AppWindow, _frame: Frame | null): void {
    if (!(window instanceof ChromiumWindow)) return;
    const page = window.focusedView?.page ?? window.page;
    this.#show(
      window,
      this.#choices(entries, () => page),
      { at: page.menuPlace },
    );
  }

  /** The options of a field in a page. Answers how to take them back. */
  popUpList(
    window: AppWindow,
    items: readonly (PopUpItem | null)[],
    list: ListPlace,
    choose: (item: number) => void,
  ): () => void {
    const choices = items.map((item, index) => item && { ...item, run: () => choose(index) });
    return this.#show(window, choices, { at: null, list });
  }

  #show(
    window: AppWindow,
    items: readonly (Choice | null)[],
    place: { readonly at: MenuPlace | null; readonly list?: ListPlace },
  ): () => void {
    if (!(window instanceof ChromiumWindow) || window.isDestroyed) return () => {};
    const choices = items.filter((item) => item !== null);
    // Only one menu can be open.
    this.#removePopUp();
    const menu = ++this.#lastPopUp;
    const remove = () => {
      for (const stop of stops) stop();
      window.page.tell({ kind: "closePopUp", menu });
    };
    const stops = [
      this.#deps.desk.ask(describe("Menu", choices), async (button) => {
        remove();
        // Until the menu is closed, it would take the keys that a command types.
        await window.page.runScript("0").catch(() => {});
        choices[button]?.run();
      }),
      window.popUpChosen.listen((choice) => {
        if (choice.menu !== menu) return;
        remove();
        if (choice.item !== null) items[choice.item]?.run();
      }),
      window.closed.listen(remove),
    ];
    this.#removePopUp = remove;
    const shown = items.map((item) => {
      if (!item) return null;
      const { run: _, ...about } = item;
      return about;
    });
    window.page.tell({ kind: "popUp", popUp: { menu, items: shown, ...place, zoom: window.page.zoom } });
    return remove;
  }

  /** What each entry does, separators left empty. Entries of submenus stand in the same row. */
  #choices(
    entries: readonly MenuEntry[],
    page: () => ChromiumPage | null,
    above = "",
  ): readonly (Choice | null)[] {
    return entries.flatMap((entry): readonly (Choice | null)[] => {
      if (entry.kind === "separator") return [null];
      if (entry.kind === "submenu") return this.#choices(entry.entries, page, `${above}${entry.label} › `);
      const isEnabled = entry.enabled ?? true;
      if (entry.kind === "action") return [{ label: above + entry.label, isEnabled, run: () => entry.run() }];
      const { command } = entry;
      const label = isEditing(command) ? this.#deps.words[command] : command;
      return [{ label: above + label, isEnabled, run: () => this.#run(command, page()) }];
    });
  }

  #run(command: MenuCommand, page: ChromiumPage | null): void {
    if (command === "quit") this.#deps.quit();
    else if (!page) return;
    else if (isEditing(command)) {
      if (command === "paste" || command === "pasteAndMatchStyle") return page.place.paste(EDITING[command]);
      page.command("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [EDITING[command]] });
    } else if (isZoom(command)) runZoom(command, page);
    // The others are about windows and panels that the browser leaves to its own buttons.
  }
}

function describe(title: string, choices: readonly Choice[]): DeskQuestion {
  const buttons = choices.map(({ label, isEnabled }) => ({ label, isEnabled }));
  return { title, text: "", buttons, cancelButton: -1 };
}
